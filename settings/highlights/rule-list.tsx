/*
 * Shows the highlight rules as a list that can be sorted by dragging and shortened by deleting. It
 * keeps no copy of the rules: a drop or a confirmed deletion builds a new array and hands it to
 * onChange, and the new order shows once the parent passes it back. The keys tie the parts
 * together, as they serve as React keys, as drag ids and as the way back from a drag event to an
 * index.
 */
import {
  closestCenter,
  DndContext,
  type DragEndEvent,
  KeyboardSensor,
  MouseSensor,
  TouchSensor,
  useSensor,
  useSensors,
} from '@dnd-kit/core';
import {
  arrayMove,
  SortableContext,
  sortableKeyboardCoordinates,
  verticalListSortingStrategy,
} from '@dnd-kit/sortable';
import type { TerminalKeywordHighlightRule } from '#session/keyword-highlight/keyword-highlight-settings.ts';
import { askToDelete } from '#ui/alerts/ask-to-delete.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { RowGroup } from '#ui/library/row-group.tsx';
import { KeywordRuleRow } from './keyword-rule-row.tsx';
import { ruleKeys } from './rule-keys.ts';

interface RuleListProps {
  rules: readonly TerminalKeywordHighlightRule[];
  onChange: (rules: TerminalKeywordHighlightRule[]) => void;
}

/** A finger that moves sooner, or further aside, scrolls the page or swipes the row. */
const longPress = { activationConstraint: { delay: 300, tolerance: 16 } };

/** The order is the rules' rank, so they can be dragged. */
export function RuleList({ rules, onChange }: RuleListProps) {
  const { t } = useTranslation('settings');
  // The mouse has to travel 6 pixels before a drag begins, so a plain click still reaches the row.
  const sensors = useSensors(
    useSensor(TouchSensor, longPress),
    useSensor(MouseSensor, { activationConstraint: { distance: 6 } }),
    useSensor(KeyboardSensor, { coordinateGetter: sortableKeyboardCoordinates }),
  );
  const keys = ruleKeys(rules);
  // An empty note falls through to the pattern, and an empty pattern to the numbered label, which
  // counts from 1.
  const nameOf = ({ note, pattern }: TerminalKeywordHighlightRule, index: number) =>
    note || pattern || t('highlights.rule', { index: index + 1 });
  const place = (key: string | number | undefined) =>
    t('highlights.rule', { index: keys.indexOf(String(key)) + 1 });

  const move = ({ active, over }: DragEndEvent) => {
    if (!over || over.id === active.id) return;
    // From 0 to 2, A B C becomes B C A. The spread makes a mutable copy, as the prop is readonly.
    onChange(arrayMove([...rules], keys.indexOf(String(active.id)), keys.indexOf(String(over.id))));
  };
  const confirmDeletion = (rule: TerminalKeywordHighlightRule, index: number) =>
    askToDelete({
      title: t('highlights.deleteRule'),
      message: t('highlights.deleteDescription', { name: nameOf(rule, index) }),
      failureTitle: t('alerts.saveFailed'),
      // Compares positions, not content, so that of two equal rules just the chosen one goes.
      run: async () => onChange(rules.filter((_, other) => other !== index)),
    });
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      modifiers={[({ transform }) => ({ ...transform, x: 0 })]}
      accessibility={{
        screenReaderInstructions: { draggable: t('highlights.accessibility.reorderHint') },
        announcements: {
          onDragStart: ({ active }) => place(active.id),
          onDragOver: ({ over }) => place(over?.id),
          onDragEnd: ({ over }) => place(over?.id),
          onDragCancel: ({ active }) => place(active.id),
        },
      }}
      onDragEnd={move}
    >
      <SortableContext items={keys} strategy={verticalListSortingStrategy}>
        <RowGroup longLines>
          {rules.map((rule, index) => (
            <KeywordRuleRow
              key={keys[index]}
              id={keys[index] ?? ''}
              rule={rule}
              index={index}
              onRemove={() => confirmDeletion(rule, index)}
            />
          ))}
        </RowGroup>
      </SortableContext>
    </DndContext>
  );
}
