import { databaseName } from '#core/database/database-name.ts';
import { reportError } from '#core/errors/report-error.ts';
import { libraryDatabase } from '#platform/library-database.ts';

interface StoredRecord<Item> {
  item: Item;
  name: string;
  text: string;
}

/**
 * What runs in the host, written down at each change: the next host begins it again, however this one ends. Sealed, as it
 * names files and servers.
 */
export class RunningRecords<Item extends { id: string }> {
  private readonly prefix: string;
  private readonly asLeft: (item: Item) => Item;
  private items: readonly Item[] = [];
  /** As the database has them, by id. */
  private stored = new Map<string, StoredRecord<Item>>();
  private lastName = 0;
  private writing: Promise<void> | null = null;

  /** `asLeft` makes of each what the next host begins with. */
  constructor(kind: string, asLeft = (item: Item): Item => item) {
    this.prefix = `running/${kind}/`;
    this.asLeft = asLeft;
  }

  /**
   * What ran when the last host ended, in the order in which it had begun. Called once, before `keep`. That host may have been
   * of another version, or in another place: `renew` makes of each what it would be here. What it can't is named and dropped.
   */
  async read(renew = (left: Item): Item => left): Promise<Item[]> {
    const { secrets } = await libraryDatabase().open(databaseName);
    const found = Object.entries(await secrets.takeUp(this.prefix)).sort();
    for (const [name, text] of found) {
      try {
        const item = renew(JSON.parse(text));
        // What has begun anew while the keyring was locked takes the place of the older one.
        this.stored.set(item.id, { item, name, text });
      } catch (error) {
        console.error(`What ran before can not go on: ${name}.`, error);
      }
      this.lastName = Number(name.slice(this.prefix.length));
    }
    const left = [...this.stored.values()];
    for (const [name] of found) if (!left.some((each) => each.name === name)) await secrets.delete(name);
    return left.map(({ item }) => item);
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
        // Of thousands, mostly one has changed.
        const changed = written
          .filter((item) => this.stored.get(item.id)?.item !== item)
          .map((item) => this.describe(item));
        const news = changed.filter(({ item, text }) => this.stored.get(item.id)?.text !== text);
        const ids = new Set(written.map(({ id }) => id));
        const ended = [...this.stored].filter(([id]) => !ids.has(id));
        if (news.length + ended.length > 0)
          await database.transaction(async ({ secrets }) => {
            for (const [, { name }] of ended) await secrets.delete(name);
            for (const { name, text } of news) await secrets.write(name, text);
          });
        for (const [id] of ended) this.stored.delete(id);
        for (const record of changed) this.stored.set(record.item.id, record);
      }
    } catch (error) {
      // The next change brings them along.
      reportError(error);
    } finally {
      this.writing = null;
    }
  }

  /** Names sort by the time at which the items have come. */
  private describe(item: Item): StoredRecord<Item> {
    const known = this.stored.get(item.id);
    if (!known) this.lastName = Math.max(Date.now(), this.lastName + 1);
    return {
      item,
      name: known?.name ?? `${this.prefix}${this.lastName}`,
      text: JSON.stringify(this.asLeft(item)),
    };
  }
}
