import { Copy } from 'lucide-react';
import { memo } from 'react';
import { i18n } from '#core/localization/i18n.ts';
import { platform } from '#platform/platform.ts';
import { Button } from '#ui/controls/button.tsx';
import { CopiedText } from '#ui/controls/exact-text.tsx';
import { Text } from '#ui/controls/text.tsx';
import { toast } from '#ui/controls/toast.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './markdown-code-block.module.css';

interface MarkdownCodeBlockProps {
  text: string;
  language: string;
}

/** Lines are drawn in portions: only those in sight cost time. */
const portion = /(?:.*\n){200}|[\s\S]+$/g;

/** In characters. To lay out millions holds up the page; they can still be copied. */
const mostShown = 100_000;

/** Code whose lines stay whole. */
export function MarkdownCodeBlock({ text, language }: MarkdownCodeBlockProps) {
  const { t } = useTranslation('common');
  const shown = text.length > mostShown ? `${text.slice(0, mostShown)}\n…` : text;
  return (
    <div className={styles.block}>
      <div className={styles.header}>
        <Text lines={1} className={styles.language}>
          {language || 'code'}
        </Text>
        <Button
          variant="ghost"
          size="sm"
          icon={Copy}
          label={t('markdown.copyCode')}
          // In some shells a line that ends runs as it is pasted.
          onClick={() => void copy(text.trimEnd())}
        />
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: who has no finger scrolls it with the keys. */}
      <pre className={styles.code} tabIndex={0}>
        <code>
          {shown.length < 20_000 ? (
            <CopiedText text={shown} />
          ) : (
            shown.match(portion)?.map((lines, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: code only grows at its end.
              <Portion key={index} lines={lines} />
            ))
          )}
        </code>
      </pre>
    </div>
  );
}

const Portion = memo(({ lines }: { lines: string }) => (
  <span className={styles.portion}>
    <CopiedText text={lines} />
  </span>
));

async function copy(text: string): Promise<void> {
  try {
    await platform().clipboard.write(text);
    toast.success(i18n.t('common:markdown.codeCopied'));
  } catch {
    toast.error(i18n.t('common:markdown.copyFailed'));
  }
}
