/*
 * Turns Markdown into plain text, for copying and for previews. `splitMarkdown` cuts the text,
 * each piece is lexed by itself, and `textOf` and `wordsOf` call each other down the tree of
 * tokens. Blocks bring their own line ends, so the pieces are joined with nothing between them.
 */
import type { MarkedToken, Token, Tokens } from 'marked';
import { decodeReferences, lexMarkdown } from './lex-markdown.ts';
import { splitMarkdown } from './split-markdown.ts';

/** An answer to paste elsewhere: without marks, but with the addresses of its links. */
export function markdownPlainText(markdown: string): string {
  const pieces = splitMarkdown(markdown).map(({ text, repeatsHead }) => {
    const tokens = lexMarkdown(text);
    // A later piece of a long table repeats the head to be a table by itself; here only its rows
    // count, or the head would be copied again with each piece.
    const table = repeatsHead && tokens[0]?.type === 'table' ? tokens[0] : null;
    if (!table) return textOf(tokens);
    return `${rowsOf(table.rows)}\n\n${textOf(tokens.slice(1))}`;
  });
  return pieces.join('').trimEnd();
}

const textOf = (tokens: readonly Token[] | undefined): string =>
  (tokens ?? []).map((token) => wordsOf(token as MarkedToken)).join('');

function wordsOf(token: MarkedToken): string {
  switch (token.type) {
    case 'space':
    // `itemOf` writes the box from the item itself.
    case 'checkbox':
      return '';
    case 'text':
      return token.tokens ? textOf(token.tokens) : decodeReferences(token.text);
    case 'escape':
    case 'codespan':
      // Not decoded: `&lt;` in code stays as written, while in a text it becomes "<".
      return token.text;
    case 'br':
    case 'hr':
      return '\n';
    case 'code':
      return `${token.text}\n\n`;
    case 'heading':
    case 'paragraph':
      return `${textOf(token.tokens)}\n\n`;
    case 'blockquote':
    case 'strong':
    case 'em':
    case 'del':
      return textOf(token.tokens);
    case 'link': {
      const words = textOf(token.tokens);
      return words === token.href ? words : `${words} (${token.href})`;
    }
    case 'image':
      return token.text ? `${decodeReferences(token.text)} (${token.href})` : token.href;
    case 'list':
      // Counts on from the first number: a list that starts with 3 gives "3." and "4.".
      return `${token.items.map((item, index) => itemOf(item, token.ordered ? `${Number(token.start) + index}.` : '•')).join('')}\n`;
    case 'table':
      return `${rowsOf([token.header, ...token.rows])}\n\n`;
    default:
      return 'tokens' in token && token.tokens
        ? textOf(token.tokens)
        : 'text' in token
          ? token.text
          : token.raw;
  }
}

function itemOf(item: Tokens.ListItem, marker: string): string {
  const box = item.task ? (item.checked ? '[x] ' : '[ ] ') : '';
  // A list within the item begins on a line of its own.
  const words = item.tokens.map(
    (token, at) => (token.type === 'list' && at > 0 ? '\n' : '') + textOf([token]),
  );
  return `${marker} ${box}${words.join('').trimEnd()}\n`;
}

const rowsOf = (rows: readonly { tokens: Token[] }[][]): string =>
  rows.map((cells) => cells.map(({ tokens }) => textOf(tokens)).join('\t')).join('\n');
