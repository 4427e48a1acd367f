/*
 * Draws sections of hosts as one virtual list that scrolls together with a header above it. The
 * sections are flattened into a single array, each title followed by its hosts, because the
 * virtualizer works on one run of rows. The measured height of the header tells it where the list
 * begins. Presses go back to the caller with their host.
 */
import { Ellipsis } from 'lucide-react';
import { memo, type ReactNode, type RefObject, useLayoutEffect, useMemo, useState } from 'react';
import { Virtualizer } from 'virtua';
import type { Host } from '../core/hosts/host.ts';
import { classNames } from '../ui/controls/class-names.ts';
import { IconButton } from '../ui/controls/icon-button.tsx';
import { SectionHeader } from '../ui/controls/section-header.tsx';
import { useTranslation } from '../ui/language/use-translation.ts';
import { HostCard } from './host-card.tsx';
import styles from './host-list.module.css';
import type { HostListSection } from './host-list-model.ts';

interface HostListProps {
  /** What scrolls, with the header in it. */
  scroller: RefObject<HTMLElement | null>;
  header: RefObject<HTMLElement | null>;
  sections: readonly HostListSection[];
  /**
   * By host id; a host without an entry counts as 0.
   */
  activeSessions: ReadonlyMap<string, number>;
  /**
   * Host rows are memoised, so a new function here or in onMore on each render would redraw all
   * the mounted ones.
   */
  onOpen: (host: Host) => void;
  onMore: (host: Host) => void;
}

/**
 * The two kinds are told apart by the 'section' key, so a host row must not have one.
 */
type Row = { section: HostListSection } | { host: Host; isFirst: boolean; isLast: boolean };

/** Draws only the rows near the window: a library may hold thousands of hosts. */
export const HostList = memo(function HostList({
  scroller,
  header,
  sections,
  activeSessions,
  onOpen,
  onMore,
}: HostListProps) {
  // Rebuilt only for a new sections array; a host pushed into an existing section would go unseen.
  const rows = useMemo(() => sections.flatMap(sectionRows), [sections]);
  // useHeight is a hook called within the markup, so no early return may come before it. The item
  // size is a first estimate for rows not yet measured. The prefix in a title's key keeps a
  // section id from clashing with a host id.
  return (
    <Virtualizer scrollRef={scroller} startMargin={useHeight(header)} data={rows} itemSize={65}>
      {(row) =>
        'section' in row ? (
          <SectionTop key={`section ${row.section.id}`} section={row.section} />
        ) : (
          <HostRow
            key={row.host.id}
            {...row}
            activeSessionCount={activeSessions.get(row.host.id) ?? 0}
            onOpen={onOpen}
            onMore={onMore}
          />
        )
      }
    </Virtualizer>
  );
});

/**
 * A section of two hosts gives three rows: title, first, last. A lone host is both first and last,
 * and an empty section gives just its title.
 */
const sectionRows = (section: HostListSection): Row[] => [
  { section },
  ...section.hosts.map((host, index) => ({
    host,
    isFirst: index === 0,
    isLast: index === section.hosts.length - 1,
  })),
];

const SectionTop = ({ section }: { section: HostListSection }): ReactNode => (
  <div className={styles.sectionTop}>
    <SectionHeader
      title={section.title}
      detail={String(section.hosts.length)}
      appearance="row"
      uppercase={false}
    />
  </div>
);

interface HostRowProps extends Pick<HostListProps, 'onOpen' | 'onMore'> {
  host: Host;
  isFirst: boolean;
  isLast: boolean;
  activeSessionCount: number;
}

/**
 * Takes its own count and not the whole map, so a new map redraws only the rows whose number
 * changed.
 */
const HostRow = memo(function HostRow({
  host,
  isFirst,
  isLast,
  activeSessionCount,
  onOpen,
  onMore,
}: HostRowProps) {
  const { t } = useTranslation('hosts');
  return (
    <div className={classNames(styles.row, isFirst && styles.first, isLast && styles.last)}>
      <HostCard
        host={host}
        activeSessionCount={activeSessionCount}
        onPress={() => onOpen(host)}
        accessory={
          <IconButton
            icon={Ellipsis}
            appearance="plain"
            className={styles.more}
            accessibilityLabel={t('accessibility.moreActions', { name: host.name })}
            onClick={() => onMore(host)}
          />
        }
      />
    </div>
  );
});

/**
 * Follows the height of an element, starting from 0.
 */
function useHeight(element: RefObject<HTMLElement | null>): number {
  const [height, setHeight] = useState(0);
  // A layout effect runs before the browser paints, so the list is not first seen at the wrong
  // offset. If the ref is still empty at that point the height stays 0, as filling a ref does not
  // run the effect again.
  useLayoutEffect(() => {
    const node = element.current;
    if (!node) return;
    const measure = () => {
      // A covered screen is not laid out and has no height.
      if (node.offsetHeight > 0) setHeight(node.offsetHeight);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(node);
    return () => observer.disconnect();
  }, [element]);
  // Holds the last height above 0: a header of 120 that gets covered still counts as 120, so the
  // list keeps its place.
  return height;
}
