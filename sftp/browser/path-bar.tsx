import { ArrowRight, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { Input } from '#ui/controls/form-input.tsx';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Spinner } from '#ui/controls/spinner.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './path-bar.module.css';

interface PathBarProps {
  /** The folder that is shown. */
  path: string;
  isLoading: boolean;
  disabled: boolean;
  onOpen: (path: string) => void;
  onRefresh: () => void;
}

/** Where the browser is, and where to go by typing. */
export function PathBar({ path, isLoading, disabled, onOpen, onRefresh }: PathBarProps) {
  const { t } = useTranslation('sftp');
  const [text, setText] = useState(path);
  const [shownPath, setShownPath] = useState(path);
  if (path !== shownPath) {
    setShownPath(path);
    setText(path);
  }
  // A folder's own name may begin or end with a blank.
  const wanted = text === path ? path : text.trim();
  const isElsewhere = wanted !== '' && wanted !== path;

  const submit = () => {
    if (disabled || wanted === '') return;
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
