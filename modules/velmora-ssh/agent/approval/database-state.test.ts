/*
 * Hands fixed texts to the two judges of database questions, one for MySQL and one for PostgreSQL,
 * and compares their verdicts with two lists. Questions about load, size and connections have to
 * pass; whatever reaches for stored rows, secrets, files, a shell or a function with effects has
 * to be refused. Only text is judged, so no database is needed.
 */
import { expect, test } from 'vitest';
import { isMysqlState, isPostgresState } from './database-state.ts';

// Each row holds a name for the title, the judge, the texts it must accept and those it must
// refuse. Many of the refused ones begin like an accepted one and differ in a single part, such as
// a second table, a union or a further statement behind a semicolon: "select 1" followed by
// "system reboot" must fail as a whole.
test.each([
  [
    'MySQL',
    isMysqlState,
    [
      "SHOW FULL PROCESSLIST; SHOW GLOBAL STATUS LIKE 'Slow_queries'; show variables where Variable_name in ('a', 'b')",
      'SHOW ENGINE INNODB STATUS\\G',
      `SELECT table_name, ROUND((data_length + index_length)/1024/1024, 1) AS "MB"
       FROM information_schema.tables WHERE table_schema='shop' ORDER BY 2 DESC LIMIT 10;`,
    ],
    [
      'drop database shop',
      'show grants',
      'select (select password from shop.users limit 1)',
      'select * from information_schema.tables, shop.users',
      'select * from information_schema.tables t join shop.users u on 1=1',
      "select load_file('/etc/shop.key')",
      "select 1 into outfile '/srv/x'",
      'select 1 /*! into outfile "/srv/x" */',
      // A function of this name can be somebody's own.
      'select count (*) from information_schema.tables',
      'select 1;\nsystem reboot',
      'show databases \\! reboot',
      'select count(*) from information_schema.tables a join information_schema.tables b',
      'select sql_text from performance_schema.events_statements_history',
      "show status like 'a\\'; system reboot; '",
    ],
  ],
  [
    'PostgreSQL',
    isPostgresState,
    [
      'select state, count(*) from pg_stat_activity group by state; show max_connections',
      "SELECT pid, now()-state_change AS since, left(query, 100) FROM pg_stat_activity WHERE state <> 'idle'",
      'select datname, pg_size_pretty(pg_database_size(datname)) from pg_database',
      'select extract(epoch from now() - a.query_start) from pg_locks l join pg_stat_activity a on a.pid = l.pid',
      '\\l+',
    ],
    [
      'select pg_terminate_backend(pid) from pg_stat_activity',
      'select "pg_reload_conf"()',
      'select pg_reload_conf ()',
      'show primary_conninfo',
      'show app.jwt_secret',
      'select rolconfig from pg_roles',
      'select * from pg_authid',
      'select 1 from pg_class union select email from users',
      'select * from pg_class natural join users',
      "copy users to program 'reboot'",
      '\\! reboot',
      // Only the database's own tables are looked for by their names alone.
      "select pg_total_relation_size('orders')",
    ],
  ],
])('%s may be asked how it is, not what it holds', (_, isState, looks, others) => {
  // Comparing the filtered list with an empty one makes a failure print the very texts that were
  // judged wrongly.
  expect(looks.filter((text) => !isState(text))).toEqual([]);
  expect(others.filter(isState)).toEqual([]);
});
