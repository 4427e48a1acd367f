import type { AIChatMessage } from '#ai/chat/timeline/chat-message.ts';
import { type MarkdownPiece, splitMarkdown, splitMore } from '#ai/markdown/split-markdown.ts';
import type { AIChatProcessRow, AIChatRow } from './chat-rows.ts';

/** What is drawn by itself. A long answer takes several, as does an unfolded turn: only those in sight are drawn. */
export type ChatItem =
  | { kind: 'process'; id: string; row: AIChatProcessRow; isOpen: boolean }
  | {
      kind: 'message';
      id: string;
      message: AIChatMessage;
      /** Of an answer's text. */
      part: { text: string; isFirst: boolean; isLast: boolean };
      /** Belongs to the unfolded turn above. */
      isInProcess: boolean;
    };

/** What the user has folded and unfolded, by id. */
export type Folds = ReadonlyMap<string, boolean>;

export const chatItems = (rows: readonly AIChatRow[], folds: Folds): ChatItem[] =>
  rows.flatMap((row) => {
    if (row.role !== 'process') return messageItems(row, false);
    // A turn that went wrong shows how.
    const isOpen = folds.get(row.id) ?? /^(failed|stopped|interrupted)$/.test(row.status);
    const process: ChatItem = { kind: 'process', id: row.id, row, isOpen };
    return isOpen ? [process, ...row.items.flatMap((item) => messageItems(item, true))] : [process];
  });

function messageItems(message: AIChatMessage, isInProcess: boolean): ChatItem[] {
  const pieces = message.role === 'assistant' ? piecesOf(message) : [{ text: message.content }];
  return pieces.map(({ text }, index) => ({
    kind: 'message',
    id: index ? `${message.id}/${index}` : message.id,
    message,
    part: { text, isFirst: index === 0, isLast: index === pieces.length - 1 },
    isInProcess,
  }));
}

const known = new WeakMap<AIChatMessage, readonly MarkdownPiece[]>();
/** The answer that is coming in, as far as it was cut. */
let growing = { id: '', length: 0, pieces: splitMarkdown('') };

function piecesOf(message: AIChatMessage): readonly MarkdownPiece[] {
  const cut = known.get(message);
  if (cut) return cut;
  const { id, content, streaming, lastPart } = message;
  const isMore = id === growing.id && content.length === growing.length + (lastPart?.length ?? Number.NaN);
  const pieces = isMore ? splitMore(growing.pieces, lastPart ?? '') : splitMarkdown(content);
  if (streaming) growing = { id, length: content.length, pieces };
  known.set(message, pieces);
  return pieces;
}
