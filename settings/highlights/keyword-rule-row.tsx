/*
 * Draws one highlight rule as a row that can be opened, swiped to delete and dragged to another
 * place. useSortable supplies the movement for the id; its listeners are split between the whole
 * slot and the grip. PatternLine shows the pattern or what is wrong with it. The row stores
 * nothing itself: removal is left to onRemove, and editing happens on another page, which is told
 * the rule's index.
 */
import { useSortable } from '@dnd-kit/sortable';
import { ChevronRight, GripVertical } from 'lucide-react';
import type { CSSProperties } from 'react';
import { getTerminalKeywordHighlightRegexError } from '#session/keyword-highlight/keyword-highlight-matches.ts';
import {
  getTerminalKeywordHighlightColorError,
  normalizeTerminalKeywordHighlightColor,
  type TerminalKeywordHighlightRule,
} from '#session/keyword-highlight/keyword-highlight-settings.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { StatusPill } from '#ui/controls/status-pill.tsx';
import { SwipeableRow } from '#ui/controls/swipeable-row.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import { navigation } from '#ui/navigation/navigation.ts';
import styles from './keyword-rule-row.module.css';

interface KeywordRuleRowProps {
  /**
   * Identifies the row to the sortable list, so it has to match the id that the list uses for it.
   */
  id: string;
  rule: TerminalKeywordHighlightRule;
  /**
   * Counts from zero. The edit page gets it unchanged, while the texts show one more: the row with
   * index 2 opens "2" and is called rule 3.
   */
  index: number;
  onRemove: () => void;
}

export function KeywordRuleRow({ id, rule, index, onRemove }: KeywordRuleRowProps) {
  const { t } = useTranslation('settings');
  const { t: common } = useTranslation('common');
  const { attributes, listeners, setNodeRef, setActivatorNodeRef, transform, transition, isDragging } =
    useSortable({ id });
  // Pointer listeners go on the whole slot, but the key listener goes on the grip alone. On the
  // slot it would also receive Enter and Space from the edit button, where they mean a press. The
  // fallback covers listeners being undefined.
  const { onKeyDown, ...pressListeners } = listeners ?? {};
  const place = { index: index + 1 };
  // Only the vertical part of the movement is used, so a row can't drift sideways. Dragged by 48
  // pixels it gets "translateY(48px) scale(1.025)"; a row that merely makes room gets no scale.
  return (
    <div
      ref={setNodeRef}
      className={classNames(styles.slot, isDragging && styles.dragged)}
      style={
        {
          '--rule-color': normalizeTerminalKeywordHighlightColor(rule.color),
          transform: transform
            ? `translateY(${transform.y}px)${isDragging ? ' scale(1.025)' : ''}`
            : undefined,
          transition,
        } as CSSProperties
      }
      // A long press would uncover the row's actions.
      onContextMenuCapture={(event) => {
        // Caught in the capture phase, before the swipeable row inside can see the event. When
        // nothing is dragged it passes through, so a long press works as usual.
        if (!isDragging) return;
        event.preventDefault();
        event.stopPropagation();
      }}
      {...pressListeners}
    >
      <SwipeableRow
        actions={[
          {
            label: common('actions.delete'),
            accessibilityLabel: t('highlights.accessibility.delete', place),
            tone: 'danger',
            onPress: onRemove,
          },
        ]}
      >
        <div className={classNames(styles.row, !rule.enabled && styles.off)}>
          <button
            type="button"
            className={styles.edit}
            aria-label={t('highlights.accessibility.edit', place)}
            onClick={() => navigation.push('/keyword-highlight-rule', { ruleIndex: String(index) })}
          >
            <span className={styles.swatch} />
            <span className={styles.texts}>
              <span className={styles.titleLine}>
                <Text lines={1} className={styles.title}>
                  {rule.note || t('highlights.rule', place)}
                </Text>
                <StatusPill
                  label={t(rule.enabled ? 'highlights.enabled' : 'highlights.disabled')}
                  tone={rule.enabled ? 'success' : 'neutral'}
                />
              </span>
              <PatternLine rule={rule} />
            </span>
            <ChevronRight size={17} className={styles.mark} />
          </button>
          <button
            type="button"
            ref={setActivatorNodeRef}
            className={styles.grip}
            {...attributes}
            aria-label={`${common('actions.move')}: ${t('highlights.rule', place)}`}
            onKeyDown={onKeyDown as React.KeyboardEventHandler}
          >
            <GripVertical size={18} />
          </button>
        </div>
      </SwipeableRow>
    </div>
  );
}

function PatternLine({ rule }: { rule: TerminalKeywordHighlightRule }) {
  const { t } = useTranslation('settings');
  // The pattern is checked before the colour, so a rule with both faults names the pattern. With
  // neither, the value is falsy and the line falls back to the pattern.
  const fault =
    (getTerminalKeywordHighlightRegexError(rule) && t('highlights.regexInvalid')) ||
    (getTerminalKeywordHighlightColorError(rule.color) && t('highlights.colorInvalid'));
  // An empty pattern without a fault gets the text for a missing one, in the ordinary style.
  return (
    <Text lines={1} className={classNames(styles.pattern, fault && styles.fault)}>
      {fault || rule.pattern || t('highlights.patternMissing')}
    </Text>
  );
}
