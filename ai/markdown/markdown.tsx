import type { MarkedToken, Token, Tokens } from 'marked';
import { memo, type ReactNode, useMemo } from 'react';
import remend from 'remend';
import { i18n } from '#core/localization/i18n.ts';
import { confirmExternalLink } from '#ui/external-pages/confirm-external-link.ts';
import { safeExternalUrl } from '#ui/external-pages/safe-external-url.ts';
import { decodeReferences, lexMarkdown } from './lex-markdown.ts';
import styles from './markdown.module.css';
import { MarkdownCodeBlock } from './markdown-code-block.tsx';

interface MarkdownProps {
  text: string;
  /** More is coming: what is only begun already looks as it will. */
  streaming?: boolean;
}

/** A text of the assistant. Nothing in it is ever HTML of the page, and nothing is loaded. */
export const Markdown = memo(function Markdown({ text, streaming = false }: MarkdownProps) {
  const tokens = useMemo(() => lexMarkdown(streaming ? remend(text, healing) : text), [text, streaming]);
  return <div className={styles.markdown}>{draw(tokens)}</div>;
});

/** Each part is a text of its own for the browser: while more comes, what the user has selected in the others stays so. */
const endOfWords = /(?<=[.,:;!?]\s|[。，：；！？])/;

const healing = {
  linkMode: 'text-only',
  katex: false,
  comparisonOperators: false,
  singleTilde: false,
} as const;

const draw = (tokens: readonly Token[] | undefined): ReactNode =>
  tokens?.map((token, index) => drawToken(token as MarkedToken, index));

function drawToken(token: MarkedToken, key: number): ReactNode {
  switch (token.type) {
    case 'space':
    case 'def':
      return null;
    case 'paragraph':
      return <p key={key}>{draw(token.tokens)}</p>;
    case 'heading': {
      // The page has headings of its own above these.
      const Heading = `h${Math.min(6, token.depth + 1)}` as 'h2';
      return (
        <Heading key={key} data-depth={token.depth}>
          {draw(token.tokens)}
        </Heading>
      );
    }
    case 'code':
      return <MarkdownCodeBlock key={key} text={token.text} language={token.lang?.split(/\s/)[0] ?? ''} />;
    case 'blockquote':
      return <blockquote key={key}>{draw(token.tokens)}</blockquote>;
    case 'hr':
      return <hr key={key} />;
    case 'list':
      return drawList(token, key);
    case 'table':
      return drawTable(token, key);
    case 'strong':
      return <strong key={key}>{draw(token.tokens)}</strong>;
    case 'em':
      return <em key={key}>{draw(token.tokens)}</em>;
    case 'del':
      return <del key={key}>{draw(token.tokens)}</del>;
    case 'codespan':
      return <code key={key}>{token.text}</code>;
    case 'br':
      return <br key={key} />;
    case 'link':
      return drawLink(token, draw(token.tokens), key);
    case 'image':
      return (
        <span key={key} className={styles.muted}>
          {i18n.t('common:markdown.remoteImageHidden', {
            label: imageLabel(token) || i18n.t('common:markdown.image'),
          })}
        </span>
      );
    case 'checkbox':
      return (
        <input
          key={key}
          type="checkbox"
          disabled
          checked={token.checked}
          aria-label={String(token.checked)}
        />
      );
    case 'text':
      return token.tokens ? (
        <span key={key}>{draw(token.tokens)}</span>
      ) : (
        decodeReferences(token.text).split(endOfWords)
      );
    case 'escape':
      return token.text;
    case 'html':
      return token.block ? <p key={key}>{token.text}</p> : token.text;
    default:
      return token.raw;
  }
}

function drawList({ ordered, start, items }: Tokens.List, key: number): ReactNode {
  const List = ordered ? 'ol' : 'ul';
  return (
    <List key={key} {...(ordered && { start: Number(start) || 1 })}>
      {items.map((item, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the parts of a text have no other name.
        <li key={index} className={item.task ? styles.task : undefined}>
          {draw(item.tokens)}
        </li>
      ))}
    </List>
  );
}

function drawTable({ header, rows }: Tokens.Table, key: number): ReactNode {
  const cells = (row: readonly Tokens.TableCell[], Cell: 'th' | 'td') =>
    header.map((_, column) => {
      const cell = row[column];
      return (
        // biome-ignore lint/suspicious/noArrayIndexKey: columns never change places.
        <Cell key={column} style={{ textAlign: cell?.align ?? undefined }}>
          <div>{draw(cell?.tokens)}</div>
        </Cell>
      );
    });
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: who has no finger scrolls it with the keys.
    <div key={key} className={styles.table} tabIndex={0}>
      <table>
        <thead>
          <tr>{cells(header, 'th')}</tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: nor do rows.
            <tr key={index}>{cells(row, 'td')}</tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

/** Asks before it opens. What is no plain web address can't be pressed. */
function drawLink({ href, title, tokens }: Tokens.Link, words: ReactNode, key: number): ReactNode {
  const url = safeExternalUrl(href);
  const [image] = tokens;
  const content =
    image?.type === 'image'
      ? imageLabel(image as Tokens.Image) || i18n.t('common:markdown.imageLink')
      : words;
  if (!url) {
    return (
      <span key={key} className={styles.muted}>
        {content}
      </span>
    );
  }
  const open = () => void confirmExternalLink(url.href);
  return (
    // biome-ignore lint/a11y/useSemanticElements: an anchor would open unasked in another tab, and a button can't wrap.
    <span
      key={key}
      role="link"
      tabIndex={0}
      className={styles.link}
      title={title ?? url.hostname}
      aria-description={i18n.t('common:accessibility.confirmBeforeOpening')}
      onClick={open}
      onKeyDown={(event) => {
        if (event.key === 'Enter') open();
      }}
    >
      {content}
    </span>
  );
}

const imageLabel = ({ text, title }: Tokens.Image): string =>
  decodeReferences(text.trim() || title?.trim() || '');
