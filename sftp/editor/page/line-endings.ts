import { invertedEffects } from '@codemirror/commands';
import {
  type ChangeDesc,
  type EditorState,
  type Extension,
  type Range,
  RangeSet,
  RangeValue,
  StateEffect,
  StateField,
  Text,
  type Transaction,
  type TransactionSpec,
} from '@codemirror/state';

type Ending = '\n' | '\r\n' | '\r';

/** Marks a line break that is written in another way than most in its file. */
class OddEnding extends RangeValue {
  // The range covers exactly the break: what is typed at either side stays outside.
  override startSide = 1;
  override endSide = -1;
  readonly ending: Ending;

  constructor(ending: Ending) {
    super();
    this.ending = ending;
  }

  override eq(other: RangeValue): boolean {
    return other instanceof OddEnding && other.ending === this.ending;
  }
}

/** How the lines of a file end. The editor itself knows only one kind of line break. */
interface Endings {
  usual: Ending;
  odd: RangeSet<OddEnding>;
}

/** The file as the editor wants it, and what keeps its line endings through all changes. */
export function splitFile(file: string): { doc: Text; lineEndings: Extension } {
  const breaks = file.match(lineBreak) ?? [];
  const count = (ending: Ending) => breaks.filter((each) => each === ending).length;
  const usual =
    (['\n', '\r\n', '\r'] as const).toSorted((one, other) => count(other) - count(one))[0] ?? '\n';
  return {
    doc: Text.of(file.split(lineBreak)),
    lineEndings: [
      lineEndingField.init(() => ({ usual, odd: findOdd(file, usual) })),
      invertedEffects.of(keepRemovedEndings),
    ],
  };
}

/** The text with the line endings of its file. New lines end like most others. */
export function joinFile(state: EditorState): string {
  const { doc } = state;
  const { usual, odd } = state.field(lineEndingField);
  const pieces: string[] = [];
  let start = 0;
  for (const at = odd.iter(); at.value; at.next()) {
    pieces.push(doc.sliceString(start, at.from, usual), at.value.ending);
    start = at.to;
  }
  return pieces.join('') + doc.sliceString(start, undefined, usual);
}

/** Makes a whole file of the text, with its line endings; this can be undone. */
export const changeTo = (file: string, state: EditorState): TransactionSpec => ({
  changes: { from: 0, to: state.doc.length, insert: Text.of(file.split(lineBreak)) },
  effects: restoreEndings.of(findOdd(file, state.field(lineEndingField).usual)),
});

export function sameFile(one: EditorState, other: EditorState): boolean {
  const oddOf = (state: EditorState) => [state.field(lineEndingField).odd];
  return one.doc.eq(other.doc) && RangeSet.eq(oddOf(one), oddOf(other));
}

/** Of the file, where a line break may have two. */
export function countCharacters(state: EditorState): number {
  const { doc } = state;
  const { usual, odd } = state.field(lineEndingField);
  let pairs = usual === '\r\n' ? doc.lines - 1 - odd.size : 0;
  for (const at = odd.iter(); at.value; at.next()) if (at.value.ending === '\r\n') pairs++;
  return doc.length + pairs;
}

const lineBreak = /\r\n|\r|\n/g;

function findOdd(file: string, usual: Ending): RangeSet<OddEnding> {
  const odd: Range<OddEnding>[] = [];
  let shortened = 0;
  for (const { 0: ending, index } of file.matchAll(lineBreak)) {
    const position = index - shortened;
    if (ending !== usual) odd.push(new OddEnding(ending as Ending).range(position, position + 1));
    shortened += ending.length - 1;
  }
  return RangeSet.of(odd);
}

const restoreEndings = StateEffect.define<RangeSet<OddEnding>>({ map: mapEndings });

const lineEndingField = StateField.define<Endings>({
  create: () => ({ usual: '\n', odd: RangeSet.empty }),
  update(endings, { docChanged, changes, effects }) {
    let odd = docChanged ? mapEndings(endings.odd, changes) : endings.odd;
    for (const effect of effects) if (effect.is(restoreEndings)) odd = RangeSet.join([odd, effect.value]);
    return odd === endings.odd ? endings : { ...endings, odd };
  },
});

/** Without those whose line break has gone: mapped alone, they would stay with what has taken its place. */
function mapEndings(odd: RangeSet<OddEnding>, changes: ChangeDesc): RangeSet<OddEnding> {
  const removed = new Set(removedEndings(odd, changes).map(({ value }) => value));
  const kept = removed.size > 0 ? odd.update({ filter: (_from, _to, value) => !removed.has(value) }) : odd;
  return kept.map(changes);
}

function removedEndings(odd: RangeSet<OddEnding>, changes: ChangeDesc): Range<OddEnding>[] {
  const removed: Range<OddEnding>[] = [];
  if (odd.size === 0) return removed;
  changes.iterChangedRanges((fromA, toA) => {
    odd.between(fromA, toA, (from, to, value) => {
      if (from >= fromA && to <= toA) removed.push(value.range(from, to));
    });
  }, true);
  return removed;
}

/** What a change takes away comes back when it is undone. */
function keepRemovedEndings({ startState, changes }: Transaction): readonly StateEffect<unknown>[] {
  const removed = removedEndings(startState.field(lineEndingField).odd, changes);
  return removed.length > 0 ? [restoreEndings.of(RangeSet.of(removed, true))] : [];
}
