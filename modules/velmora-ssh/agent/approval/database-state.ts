/** They only work out a value. Databases have them built in, so nobody can have put a function of his own in their place. */
const functions =
  'abs|avg|coalesce|concat|count|extract|floor|format|greatest|least|left|length|lower|max|min|now|nullif|round|substr|substring|sum|upper|version';
const mysqlFunctions = 'date|if|ifnull|sec_to_time|timediff|timestampdiff|truncate|unix_timestamp';
const postgresFunctions =
  'age|date_trunc|pg_(backend_pid|is_in_recovery)|pg_(current|last)_(wal|xact)_\\w+|pg_\\w*size(_pretty)?|pg_wal_lsn_diff|to_char';

/** In these a database tells of itself: no passwords, and nothing of what its users have stored. */
const tables =
  'information_schema\\.(columns|engines|innodb_(?!ft_|buffer_page)\\w+|key_column_usage|partitions|processlist|schemata|statistics|tables)|performance_schema\\.(data_locks|events_(?!statements)\\w+|global_status|threads)|(pg_catalog\\.)?pg_(class|database|indexes|locks|namespace|replication_slots|stat_(?!statements)\\w+|statio_\\w+|tables)';
const source = new RegExp(
  `\\b(from|join) (${tables})( (as )?\\w+)?(?=$|\\)| (where|group|order|limit|having|union|on|using|((left|right|inner|cross|full) )?join)\\b)`,
  'g',
);

const mysqlShows =
  'show (full |global |session |engine )?(databases|engines|innodb status|open tables|processlist|status|tables|table status|variables|(master|slave|replica|binary log) status)( (from|in) \\w+)?( like 0| where variable_name (= ?0|like 0|in ?\\([0, ]+\\)))?';
/** With a dot it is somebody's own, and may be a key. Two are set here. */
const postgresShows =
  'show (?!all$|search_path|statement_timeout|\\w*(command|conninfo))\\w+|\\\\(conninfo|(du|dn|dx|l)\\+?)';

/** Whether statements only ask a database how it is. Others could call programs, write files and show what it holds. */
function asksForState(text: string, called: string, shows: string): boolean {
  const statements = text.replace(/(;|\\G)\s*$/, '').split(';');
  return statements.every((statement) => {
    const plain = statement
      .replace(/'[^'\\]*'|"[^"\\]*"/g, '0')
      .replace(/\s+/g, ' ')
      .trim()
      .toLowerCase();
    if (new RegExp(`^(${shows})$`).test(plain)) return true;
    const query = plain.replace(/\bextract\(\w+ from /g, 'extract(');
    // With a blank behind its name a function may be somebody's own.
    const isCallKnown = new RegExp(
      `^((${called})|((and|by|filter|in|not|on|or|over|then|when|where) ?)?)\\($`,
    );
    return (
      /^select [\w ,.()*+/<>=%!|:@-]+$/.test(query) &&
      // Tables by their names alone would be looked for in the wrong place.
      !/--|\/\*|\b(into|for|regclass)\b|size\(0/.test(query) &&
      (query.match(/([\w.]+ ?)?\(/g) ?? []).every((call) => isCallKnown.test(call)) &&
      query.match(/\b(from|join)\b/g)?.length === query.match(source)?.length
    );
  });
}

/** What it takes hours to compare goes on there when nobody waits any more. PostgreSQL is given a limit. */
export const isMysqlState = (text: string): boolean =>
  !/\b(from|join)\b[^;]*\b(from|join)\b/i.test(text) &&
  asksForState(text, `${functions}|${mysqlFunctions}`, mysqlShows);
export const isPostgresState = (text: string): boolean =>
  asksForState(text, `${functions}|${postgresFunctions}`, postgresShows);
