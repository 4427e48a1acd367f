/*
 * Shows a search input whose text belongs to the caller: each edit goes out through `onChangeText`
 * and is seen only once it returns as `value`. A text that is not empty also brings up the button
 * that clears it.
 */
import { Search, X } from 'lucide-react';
import { useRef } from 'react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { belongsToInputMethod } from './belongs-to-input-method.ts';
import { classNames } from './class-names.ts';
import styles from './search-field.module.css';

interface SearchFieldProps {
  value: string;
  onChangeText: (text: string) => void;
  /**
   * Also serves as the field's accessible name, so it should say what is searched.
   */
  placeholder: string;
  autoFocus?: boolean;
}

export function SearchField({ value, onChangeText, placeholder, autoFocus = false }: SearchFieldProps) {
  const { t } = useTranslation('common');
  // Lets the clear button reach the input.
  const input = useRef<HTMLInputElement>(null);
  return (
    <search className={classNames(styles.field, value && styles.filled)}>
      <Search size={17} className={styles.magnifier} />
      <input
        ref={input}
        className={styles.input}
        type="text"
        value={value}
        placeholder={placeholder}
        aria-label={placeholder}
        enterKeyHint="search"
        autoCapitalize="none"
        autoComplete="off"
        autoCorrect="off"
        spellCheck={false}
        // biome-ignore lint/a11y/noAutofocus: only for a screen that the user has opened to search
        autoFocus={autoFocus}
        onChange={(event) => onChangeText(event.target.value)}
        onKeyDown={(event) => {
          // The list filters while typing: the return key only puts the keyboard away.
          if (event.key === 'Enter' && !belongsToInputMethod(event)) event.currentTarget.blur();
        }}
      />
      {value && (
        <button
          type="button"
          className={styles.clear}
          aria-label={t('accessibility.clearSearch')}
          onClick={() => {
            // An empty value removes this very button, and the focus would go with it. Moving it
            // to the input lets the user type on at once and keeps the on-screen keyboard in use.
            onChangeText('');
            input.current?.focus();
          }}
        >
          <span className={styles.clearMark}>
            <X size={11} strokeWidth={3} />
          </span>
        </button>
      )}
    </search>
  );
}
