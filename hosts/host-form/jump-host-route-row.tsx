/*
 * Draws a hop of a jump route with its position, its texts and the buttons that move or remove it.
 * It keeps no state and does not change the route itself: a press calls back, and the caller
 * builds the new route and passes new props.
 */
import { ChevronDown, ChevronUp, Trash2 } from 'lucide-react';
import { IconButton } from '#ui/controls/icon-button.tsx';
import { Name } from '#ui/controls/name.tsx';
import { Text } from '#ui/controls/text.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';
import styles from './jump-host-route-row.module.css';

interface JumpHostRouteRowProps {
  /** From 1. */
  position: number;
  label: string;
  detail: string;
  /**
   * The row does not know the length of the route, so the caller must say this. It blocks moving
   * down as position 1 blocks moving up; a lone hop can do neither.
   */
  isLast: boolean;
  /**
   * -1 goes towards the first hop, 1 towards the last.
   */
  onMove: (step: -1 | 1) => void;
  onRemove: () => void;
}

/** One host on the way. */
export function JumpHostRouteRow({
  position,
  label,
  detail,
  isLast,
  onMove,
  onRemove,
}: JumpHostRouteRowProps) {
  const { t } = useTranslation('hosts');
  // Goes into the buttons' accessibility labels, so that the same button can be told apart from
  // row to row.
  const name = { name: label };
  return (
    <div className={styles.row}>
      <span className={styles.position}>{position}</span>
      <span className={styles.texts}>
        <Name name={label} variant="rowName" />
        <Text lines={2} variant="rowDetail">
          {detail}
        </Text>
      </span>
      <IconButton
        icon={ChevronUp}
        appearance="plain"
        className={styles.move}
        disabled={position === 1}
        accessibilityLabel={t('form.jumpHostActions.moveUp', name)}
        onClick={() => onMove(-1)}
      />
      <IconButton
        icon={ChevronDown}
        appearance="plain"
        className={styles.move}
        disabled={isLast}
        accessibilityLabel={t('form.jumpHostActions.moveDown', name)}
        onClick={() => onMove(1)}
      />
      <IconButton
        icon={Trash2}
        appearance="plain"
        className={styles.remove}
        accessibilityLabel={t('form.jumpHostActions.remove', name)}
        onClick={onRemove}
      />
    </div>
  );
}
