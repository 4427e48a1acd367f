import { Toast } from '@base-ui/react/toast';
import { CircleAlert, CircleCheck, Info } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from '#ui/language/use-translation.ts';
import { classNames } from './class-names.ts';
import styles from './toast.module.css';

interface ToastOptions {
  /** A second text under the title. */
  description?: string;
  /** Milliseconds. */
  duration?: number;
}

const manager = Toast.createToastManager();

const raise =
  (type: 'success' | 'error' | 'default') =>
  (title: string, { description, duration = type === 'error' ? 8000 : 3000 }: ToastOptions = {}) => {
    // Base UI's own time stands still while a list of the browser's downloads has the focus.
    const id = manager.add({ type, title, description, timeout: 0 });
    setTimeout(() => whenLookedAt(() => manager.close(id)), duration);
  };

/** At once, unless another tab lies over the page. */
function whenLookedAt(act: () => void): void {
  if (!document.hidden) act();
  else document.addEventListener('visibilitychange', () => setTimeout(act, 3000), { once: true });
}

/** Short news at the top of the window, above every layer. */
export const toast = { success: raise('success'), error: raise('error'), message: raise('default') };

const marks = { success: CircleCheck, error: CircleAlert, default: Info };

export function AppToastProvider({ children }: { children: ReactNode }) {
  const { t } = useTranslation('common');
  return (
    <Toast.Provider toastManager={manager} limit={2}>
      {children}
      <Toast.Portal>
        <Toast.Viewport
          className={styles.region}
          aria-label={t('accessibility.notification')}
          data-toasts=""
          // A pointer that rests there stops the time, and one never hears that a finger has gone.
          onMouseEnter={(event) => event.preventBaseUIHandler()}
          onMouseMove={(event) => event.preventBaseUIHandler()}
        >
          <Toasts />
        </Toast.Viewport>
      </Toast.Portal>
    </Toast.Provider>
  );
}

function Toasts() {
  return Toast.useToastManager().toasts.map((shown) => {
    const type = (shown.type ?? 'default') as keyof typeof marks;
    const Mark = marks[type];
    return (
      <Toast.Root
        key={shown.id}
        toast={shown}
        className={styles.toast}
        swipeDirection="up"
        // Whoever taps there wants what lies below.
        onClick={() => manager.close(shown.id)}
      >
        <Toast.Content className={styles.content}>
          <span className={classNames(styles.badge, styles[type])}>
            <Mark size={18} strokeWidth={2} />
          </span>
          <div className={styles.texts}>
            <Toast.Title render={<div />} className={styles.title} />
            <Toast.Description render={<div />} className={styles.description} />
          </div>
        </Toast.Content>
      </Toast.Root>
    );
  });
}
