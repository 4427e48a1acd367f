import { Ellipsis, Server, SquareTerminal } from 'lucide-react';
import { use, useRef, useState, useSyncExternalStore } from 'react';
import type { TextPath } from '#core/localization/text-key.ts';
import { classNames } from '#ui/controls/class-names.ts';
import type { Icon } from '#ui/controls/icon.ts';
import notice from '#ui/controls/notice-dot.module.css';
import { useTranslation } from '#ui/language/use-translation.ts';
import { nameWithNotice, useAskingAssistant } from '#ui/sessions/use-asking-assistant.ts';
import styles from './app-tabs.module.css';
import { navigation } from './navigation.ts';
import type { TabPath } from './paths.ts';
import { FocusContext } from './screen.tsx';
import { ScreenContent } from './screen-content.tsx';
import { screenStack } from './screen-stack-state.ts';

const tabs: { path: TabPath; label: TextPath<'navigation'>; icon: Icon }[] = [
  { path: '/', label: 'tabs.hosts', icon: Server },
  { path: '/sessions', label: 'tabs.sessions', icon: SquareTerminal },
  { path: '/more', label: 'tabs.more', icon: Ellipsis },
];

interface AppTabsProps {
  /** For the user, who finds its row on the last tab. */
  isSyncWaiting: boolean;
}

/** The tabs' screens, each kept as it is once it has been visited, above the bar that chooses between them. */
export function AppTabs({ isSyncWaiting }: AppTabsProps) {
  const { t } = useTranslation('navigation');
  const shown = useSyncExternalStore(screenStack.listen, () => screenStack.get().open.tabs.at(-1) ?? '/');
  const waiting: Record<TabPath, boolean> = {
    '/': useAskingAssistant('console'),
    '/sessions': useAskingAssistant('terminals'),
    '/more': isSyncWaiting,
  };
  const isUncovered = use(FocusContext);
  const panes = useRef<HTMLDivElement>(null);
  const [visited, setVisited] = useState<readonly TabPath[]>([shown]);
  if (!visited.includes(shown)) setVisited([...visited, shown]);

  return (
    <>
      <div ref={panes} className={styles.panes}>
        {visited.map((path) => (
          <div
            key={path}
            className={styles.pane}
            inert={path !== shown}
            data-covered={path !== shown || undefined}
          >
            <FocusContext value={isUncovered && path === shown}>
              <ScreenContent path={path} />
            </FocusContext>
          </div>
        ))}
      </div>
      <nav className={styles.bar}>
        {tabs.map(({ path, label, icon: TabIcon }) => (
          <button
            key={path}
            type="button"
            className={styles.tab}
            aria-label={nameWithNotice(t(label), waiting[path])}
            aria-current={path === shown ? 'page' : undefined}
            onClick={() => (path === shown ? scrollToTop(panes.current) : navigation.selectTab(path))}
          >
            <span className={classNames(styles.indicator, waiting[path] && notice.noticed)}>
              <TabIcon size={22} />
            </span>
            {t(label)}
          </button>
        ))}
      </nav>
    </>
  );
}

/** Where a long list has its search. */
const scrollToTop = (panes: HTMLElement | null) =>
  panes?.querySelector(':scope > :not([inert]) [data-page-scroll]')?.scrollTo({ top: 0 });
