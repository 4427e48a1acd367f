import { databaseName } from '#core/database/database-name.ts';
import { reportError } from '#core/errors/report-error.ts';
import { libraryDatabase } from '#platform/library-database.ts';

interface StoredRecord {
  item: { id: string };
  name: string;
  text: string;
}

/**
 * What runs in the host, written down at each change: the next host begins it again, however this one ends. Sealed, as it
 * names files and servers.
 */
export class RunningRecords<Item extends { id: string }> {
  private readonly prefix: string;
  private items: readonly Item[] = [];
  /** As the database has them, by id. */
  private stored = new Map<string, StoredRecord>();
  private lastName = 0;
  private writing: Promise<void> | null = null;

  constructor(kind: string) {
    this.prefix = `running/${kind}/`;
  }

  /** What ran when the last host ended, in the order in which it had begun. Called once, before `keep`. */
  async read(): Promise<Item[]> {
    const { secrets } = await libraryDatabase().open(databaseName);
    const items = new Map<string, Item>();
    for (const [name, text] of Object.entries(await secrets.takeUp(this.prefix)).sort()) {
      const item: Item = JSON.parse(text);
      // While the keyring was locked it has begun anew. The newer one stands, and the other goes with the next change.
      const former = this.stored.get(item.id);
      if (former) this.stored.set(former.name, former);
      this.stored.set(item.id, { item, name, text });
      items.set(item.id, item);
      this.lastName = Number(name.slice(this.prefix.length));
    }
    return [...items.values()];
  }

  /** All that runs by now. What is missing has ended for good. */
  keep(items: readonly Item[]): void {
    this.items = items;
    this.writing ??= this.write();
  }

  /** Resolves once all of it is stored. */
  async written(): Promise<void> {
    await this.writing;
  }

  private async write(): Promise<void> {
    try {
      const database = await libraryDatabase().open(databaseName);
      for (let written: readonly Item[] | null = null; written !== this.items; ) {
        written = this.items;
        const now = new Map(written.map((item) => [item.id, this.describe(item)]));
        const changed = [...now].filter(([id, { text }]) => this.stored.get(id)?.text !== text);
        const ended = [...this.stored].filter(([id]) => !now.has(id));
        if (changed.length + ended.length > 0)
          await database.transaction(async ({ secrets }) => {
            for (const [, { name }] of ended) await secrets.delete(name);
            for (const [, { name, text }] of changed) await secrets.write(name, text);
          });
        this.stored = now;
      }
    } catch (error) {
      // The next change brings them along.
      reportError(error);
    } finally {
      this.writing = null;
    }
  }

  /** Names sort by the time at which the items have come. */
  private describe(item: Item): StoredRecord {
    const known = this.stored.get(item.id);
    if (known?.item === item) return known;
    if (!known) this.lastName = Math.max(Date.now(), this.lastName + 1);
    return { item, name: known?.name ?? `${this.prefix}${this.lastName}`, text: JSON.stringify(item) };
  }
}
