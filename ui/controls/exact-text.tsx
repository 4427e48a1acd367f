import { useTranslation } from '#ui/language/use-translation.ts';
import { type ExactPart, exactParts, longBlanks } from './exact-parts.ts';
import styles from './exact-text.module.css';

interface ExactTextProps {
  text: string;
  /** Written for people: it keeps the order of its own language. */
  isProse?: boolean;
}

/**
 * A text that somebody has to judge before a machine takes it: in the machine's order, whatever letters it has, and
 * with a mark for all that could not be seen.
 */
export function ExactText({ text, isProse = false }: ExactTextProps) {
  const { t } = useTranslation('common');
  const parts = exactParts(text, {
    blanks: (number) => t('exactText.blanks', { number }),
    emptyLines: (number) => t('exactText.emptyLines', { number }),
  });
  return isProse ? (
    <bdi>{parts.map((part, index) => (part.kind === 'letters' ? part.text : drawn(part, index)))}</bdi>
  ) : (
    <bdo dir="ltr">{parts.map(drawn)}</bdo>
  );
}

/** Code that its reader copies: where he selects it by hand, he gets the long blanks, not their mark. */
export function CopiedText({ text }: { text: string }) {
  const { t } = useTranslation('common');
  return text.split(longBlanks).map((part, index) =>
    index % 2 ? (
      <mark
        // biome-ignore lint/suspicious/noArrayIndexKey: code only grows at its end.
        key={index}
        className={styles.stand}
        data-mark={t('exactText.blanks', { number: part.length })}
      >
        {part}
      </mark>
    ) : (
      part
    ),
  );
}

function drawn({ kind, text }: ExactPart, index: number) {
  if (kind === 'plain') return text;
  return kind === 'letters' ? (
    <bdi key={index}>{text}</bdi>
  ) : (
    <mark key={index} className={styles.mark}>
      {text}
    </mark>
  );
}
