/**
 * All that databases are asked without the user: who is connected, what runs, how large they are and whether they
 * replicate. They speak languages of their own, in which nobody can tell by a look at the text what any other question
 * would show or do.
 */
export const databaseQuestions = {
  mysql: [
    'show processlist',
    'show full processlist',
    'show databases',
    'show global status',
    'show global status like "threads_connected"',
    'show variables like "max_connections"',
    'show engine innodb status',
    'show replica status',
    'show slave status',
    'select version()',
    'select table_schema, round(sum(data_length+index_length)/1024/1024,1) as mb from information_schema.tables group by table_schema',
  ],
  psql: [
    '\\l',
    '\\l+',
    '\\du',
    'show max_connections',
    'show shared_buffers',
    'select version()',
    'select pg_is_in_recovery()',
    'select count(*) from pg_stat_activity',
    'select * from pg_stat_activity',
    'select count(*), state from pg_stat_activity group by state',
    'select state, count(*) from pg_stat_activity group by state',
    'select pid, now() - query_start as duration, state, left(query, 80) from pg_stat_activity where state != "idle" order by duration desc',
    'select * from pg_stat_replication',
    'select datname, pg_size_pretty(pg_database_size(datname)) as size from pg_database order by pg_database_size(datname) desc',
    'select relname, n_live_tup, n_dead_tup, last_autovacuum from pg_stat_user_tables order by n_dead_tup desc limit 10',
    'select schemaname, relname, pg_size_pretty(pg_total_relation_size(relid)) from pg_catalog.pg_statio_user_tables order by pg_total_relation_size(relid) desc limit 10',
  ],
};

/** Signs that make no difference to a database, nor to what these questions say. */
const plain = (question: string): string =>
  question
    .replaceAll("'", '"')
    .replace(/[ \n]+/g, ' ')
    .replace(/ ?(;|\\G)?$/, '')
    .toLowerCase();

export const isQuestionTo = (database: keyof typeof databaseQuestions, text: string): boolean =>
  text.split(/;(?=.)/).every((each) => databaseQuestions[database].includes(plain(each.trim())));
