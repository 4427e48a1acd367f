import { closeSync, openSync } from 'node:fs';
import { DatabaseSync, type StatementSync } from 'node:sqlite';
import type { Failure } from '#contract/failure.ts';
import type { SQLValue } from '#contract/platform/database.ts';
import { failure } from './failure.ts';

/** Enough for every statement of the app; those that are built for a list of records can't fill the memory. */
const keptStatements = 300;

/**
 * One file behind one connection. What belongs to no transaction waits while one runs, so that nothing is caught in a
 * roll-back that isn't its own. Statements block the host's thread: each must be short.
 */
export class SQLiteConnection {
  private readonly database: DatabaseSync;
  private readonly statements = new Map<string, StatementSync>();
  /** Resolves when the transactions that came before have ended. */
  private turn: Promise<void> = Promise.resolve();
  /** Its number, so that nothing runs in a transaction that has ended. */
  private running: number | null = null;
  private lastNumber = 0;

  constructor(file: string, schema: string) {
    // SQLite gives its other files the same rights.
    closeSync(openSync(file, 'a', 0o600));
    this.database = new DatabaseSync(file, { enableForeignKeyConstraints: true, timeout: 1_000 });
    try {
      // "Full" waits for the disk at each commit, so that not even a power cut takes back what was saved. What is deleted
      // goes from the file too, and with the start from the log that a killed app has left.
      this.database.exec(
        `PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL; PRAGMA secure_delete = ON;
         PRAGMA wal_checkpoint(TRUNCATE); ${schema}`,
      );
    } catch (error) {
      this.database.close();
      throw new Error(`${file}: ${(error as Error).message}`);
    }
  }

  run(transaction: number | null, sql: string, parameters: SQLValue[]): Promise<{ changes: number }> {
    return this.inTurn(transaction, () => {
      const { changes } = this.statement(sql).run(...parameters);
      return { changes: Number(changes) };
    });
  }

  all(transaction: number | null, sql: string, parameters: SQLValue[]): Promise<unknown[]> {
    return this.inTurn(transaction, () => this.statement(sql).all(...parameters));
  }

  script(transaction: number | null, sql: string): Promise<void> {
    return this.inTurn(transaction, () => this.database.exec(sql));
  }

  /** Commits when the work returns, and rolls back when it throws. */
  async transaction<Result>(
    kind: 'plain' | 'exclusive',
    work: (transaction: number) => Promise<Result>,
  ): Promise<Result> {
    const turn = this.turn;
    const { promise: ended, resolve: release } = Promise.withResolvers<void>();
    this.turn = ended;
    await turn;
    try {
      // A plain one takes the write lock at once too: getting it later can fail half way.
      this.database.exec(kind === 'plain' ? 'BEGIN IMMEDIATE' : 'BEGIN EXCLUSIVE');
      const transaction = ++this.lastNumber;
      this.running = transaction;
      const result = await work(transaction);
      this.requireOpen(transaction);
      this.database.exec('COMMIT');
      return result;
    } catch (error) {
      // Also after a refused commit, which leaves it open.
      this.rollBack();
      throw error;
    } finally {
      this.running = null;
      release();
    }
  }

  close(): void {
    this.rollBack();
    this.database.close();
  }

  private async inTurn<Result>(transaction: number | null, work: () => Result): Promise<Result> {
    if (transaction === null) await this.turn;
    else this.requireOpen(transaction);
    return work();
  }

  private requireOpen(transaction: number): void {
    // SQLite itself rolls back when the disk is full, for instance.
    if (this.running !== transaction || !this.database.isTransaction) throw transactionEnded();
  }

  private rollBack(): void {
    if (this.running !== null && this.database.isTransaction) this.database.exec('ROLLBACK');
    this.running = null;
  }

  private statement(sql: string): StatementSync {
    const known = this.statements.get(sql);
    if (known) return known;
    if (this.statements.size >= keptStatements) this.statements.clear();
    const statement = this.database.prepare(sql);
    this.statements.set(sql, statement);
    return statement;
  }
}

const transactionEnded = (): Failure =>
  failure('transaction_ended', 'The transaction has ended, or was rolled back.');
