import { ArrowRight, RefreshCw } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import type { SFTPDirectoryListing } from '#contract/ssh/sftp.ts';
import { Input } from '#ui/controls/form-input.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './path-bar.module.css';

interface PathBarProps {
  /** Null: none has come yet. */
  listing: SFTPDirectoryListing | null;
  isLoading: boolean;
  disabled: boolean;
  onOpen: (path: string) => void;
  onRefresh: () => void;
}

/** Where the browser is, and where to go by typing. */
export function PathBar({ listing, isLoading, disabled, onOpen, onRefresh }: PathBarProps) {
  const { t } = useTranslation('sftp');
  const path = listing?.path ?? '~';
  const [text, setText] = useState(path);
  const [sentText, setSentText] = useState(path);
  const [isTyping, setIsTyping] = useState(false);
  const [shown, setShown] = useState(listing);
  if (listing !== shown) {
    setShown(listing);
    // What was sent may be another name of the same folder. A mere refresh leaves alone what was typed, and a folder that
    // was long to come what is being typed.
    if (!isTyping && (path !== shown?.path || text === sentText)) setText(path);
  }
  const field = useRef<HTMLInputElement>(null);
  /** Of a long path the end tells where one is. Browsers show the beginning. */
  const showEnd = () => {
    const input = field.current;
    if (input && input !== document.activeElement) input.scrollLeft = input.scrollWidth;
  };
  useLayoutEffect(showEnd);
  // A folder's own name may begin or end with a blank.
  const wanted = text === path ? path : text.trim();
  const isElsewhere = wanted !== '' && wanted !== path;

  const submit = () => {
    if (disabled || wanted === '') return;
    setSentText(text);
    if (isElsewhere) onOpen(wanted);
    else onRefresh();
  };
  return (
    <form
      className={styles.bar}
      onSubmit={(event) => {
        event.preventDefault();
        submit();
        (document.activeElement as HTMLElement | null)?.blur();
      }}
    >
      <Input
        ref={field}
        className={styles.field}
        aria-label={t('screen.editPath')}
        enterKeyHint="go"
        disabled={disabled}
        value={text}
        onChange={(event) => {
          setText(event.target.value);
          setIsTyping(true);
        }}
        onFocus={(event) => event.target.select()}
        onBlur={() => {
          setIsTyping(false);
          requestAnimationFrame(showEnd);
        }}
      />
      {isLoading ? (
        <span className={styles.loading}>
          <Spinner />
        </span>
      ) : (
        <IconButton
          type="submit"
          icon={isElsewhere ? ArrowRight : RefreshCw}
          tone={isElsewhere ? 'primary' : 'neutral'}
          accessibilityLabel={t(isElsewhere ? 'screen.goToPath' : 'screen.refreshDirectory')}
          disabled={disabled}
        />
      )}
    </form>
  );
}
