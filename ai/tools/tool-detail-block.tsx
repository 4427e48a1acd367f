import { ChevronDown, ChevronUp } from 'lucide-react';
import { useState } from 'react';
import { CodeBox } from '#ui/controls/code-box.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './tool-detail-block.module.css';

/** In characters: more would hold up the page, and nobody reads it here. */
const shownLimit = 20_000;
const previewLimit = 600;

interface ToolDetailBlockProps {
  label: string;
  value: string;
  /** So many lines show at first. */
  collapsedLines?: number;
}

/** A text that a run was given or has brought. A long one is unfolded on demand. */
export function ToolDetailBlock({ label, value, collapsedLines = 4 }: ToolDetailBlockProps) {
  const { t } = useTranslation('ai');
  const [isOpen, setIsOpen] = useState(false);
  const preview = value.slice(0, previewLimit).split('\n').slice(0, collapsedLines).join('\n');
  const isCut = preview.length < value.length;
  const shown = isOpen ? clipText(value, t('tools.clipped')) : preview + (isCut ? '…' : '');
  const Chevron = isOpen ? ChevronUp : ChevronDown;
  return (
    <div className={styles.block}>
      <div className={styles.header}>
        <Text className={styles.label}>{label}</Text>
        {isCut && (
          <button
            type="button"
            className={styles.toggle}
            aria-expanded={isOpen}
            aria-label={t(isOpen ? 'tools.collapseDetails' : 'tools.expandDetails', { label })}
            onClick={() => setIsOpen(!isOpen)}
          >
            {t(isOpen ? 'tools.collapse' : 'tools.expand')}
            <Chevron size={14} />
          </button>
        )}
      </div>
      <CodeBox>{shown || t('tools.empty')}</CodeBox>
    </div>
  );
}

export const clipText = (text: string, notice: string): string =>
  text.length > shownLimit ? `${text.slice(0, shownLimit)}\n\n${notice}` : text;
