import type { DatabaseService } from '#contract/host-services.ts';
import type { Database, DatabaseHandle, DatabaseLayer, SQLValue } from '#contract/platform/database.ts';
import type { HostConnection } from './host-connection.ts';

/** The host keeps the order: it holds back outer statements and other transactions while one runs. */
export function createDatabaseLayer(connection: HostConnection): DatabaseLayer {
  return {
    async open(fileName) {
      await connection.call('database', 'open', [fileName]);
      return createDatabase(connection);
    },
  };
}

function createDatabase(connection: HostConnection): Database {
  const runIn = async <Result>(
    kind: Parameters<DatabaseService['begin']>[0],
    work: (handle: DatabaseHandle) => Promise<Result>,
  ): Promise<Result> => {
    const transaction = await connection.call('database', 'begin', [kind]);
    try {
      const result = await work(createHandle(connection, transaction));
      await connection.call('database', 'end', [transaction, 'commit']);
      return result;
    } catch (error) {
      // Also after a refused commit, which leaves the transaction open. One that a lost link has ended says so here.
      await connection.call('database', 'end', [transaction, 'rollback']).catch(() => {});
      throw error;
    }
  };
  return {
    ...createHandle(connection, null),
    transaction: (work) => runIn('plain', work),
    exclusiveTransaction: (work) => runIn('exclusive', work),
  };
}

function createHandle(connection: HostConnection, transaction: number | null): DatabaseHandle {
  const all = <Row>(sql: string, parameters: SQLValue[] = []) =>
    connection.call('database', 'all', [transaction, sql, parameters]) as Promise<Row[]>;
  return {
    all,
    first: async <Row>(sql: string, parameters?: SQLValue[]) => (await all<Row>(sql, parameters))[0] ?? null,
    run: (sql, parameters = []) => connection.call('database', 'run', [transaction, sql, parameters]),
    script: (sql) => connection.call('database', 'script', [transaction, sql]),
    secrets: {
      read: (name) => connection.call('database', 'readSecret', [transaction, name]),
      readAll: (prefix) => connection.call('database', 'readSecrets', [transaction, prefix]),
      write: (name, secret) => connection.call('database', 'writeSecret', [transaction, name, secret]),
      delete: (name) => connection.call('database', 'deleteSecret', [transaction, name]),
    },
  };
}
