import { asPlainRecord } from '#contract/plain-record.ts';

/** One reader for each field, in the order that the record shall have. What one reads as undefined is left out. */
type FieldReaders<Content> = { [Name in keyof Content]-?: (value: unknown) => Content[Name] | undefined };

/** Reads a record that came from elsewhere: the result has all its fields and no others, whatever was sent. */
export function recordReader<Content extends object>(
  readers: FieldReaders<Content>,
): (value: unknown) => Content {
  const fields = Object.entries(readers) as [string, (value: unknown) => unknown][];
  return (value) => {
    const given = asPlainRecord(value);
    const content: Record<string, unknown> = {};
    for (const [name, read] of fields) {
      const field = read(given[name]);
      if (field !== undefined) content[name] = field;
    }
    return content as Content;
  };
}

export const readText = (value: unknown): string => (typeof value === 'string' ? value : '');

export const readTrimmedText = (value: unknown): string => readText(value).trim();

export const readList = <Entry>(value: unknown): Entry[] => (Array.isArray(value) ? value : []);

/** Reads one of a few values; the first stands in for anything else. */
export const oneOf =
  <Choice extends string>(choices: readonly [Choice, ...Choice[]]) =>
  (value: unknown): Choice =>
    choices.find((choice) => choice === value) ?? choices[0];

interface Range {
  min: number;
  max: number;
}

/** Reads a number; one out of range is taken for the nearest, anything else for missing. */
export const numberIn =
  ({ min, max }: Range, standard: number) =>
  (value: unknown): number =>
    typeof value === 'number' && Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : standard;

export function wholeNumberIn(range: Range, standard: number): (value: unknown) => number {
  const read = numberIn(range, standard);
  return (value) => Math.round(read(value));
}
