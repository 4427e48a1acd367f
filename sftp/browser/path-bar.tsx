import { ArrowRight, RefreshCw } from 'lucide-react';
import { useState } from 'react';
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
  const [shown, setShown] = useState(listing);
  if (listing !== shown) {
    setShown(listing);
    // What was sent may be another name of the same folder. A mere refresh leaves alone what is being typed.
    if (path !== shown?.path || text === sentText) setText(path);
  }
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
        className={styles.field}
        aria-label={t('screen.editPath')}
        enterKeyHint="go"
        disabled={disabled}
        value={text}
        onChange={(event) => setText(event.target.value)}
        onFocus={(event) => event.target.select()}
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
