import { useEffect, useState } from 'react';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { useInteractionState } from '#terminal/interaction/use-interaction-state.ts';
import { classNames } from '#ui/controls/class-names.ts';
import { KeyRepeat } from './key-repeat.ts';
import styles from './terminal-key.module.css';
import type { TerminalKeyItem } from './terminal-key-catalog.ts';

interface TerminalKeyProps {
  item: TerminalKeyItem;
  interactions: TerminalInteractions;
  disabled: boolean;
  className?: string | undefined;
}

/** A modifier stays down until the next key; any other key repeats while it is held. */
export function TerminalKey({ item, interactions, disabled, className }: TerminalKeyProps) {
  const { modifiers } = useInteractionState(interactions);
  const [repeat] = useState(() => new KeyRepeat(interactions.pressKey));
  useEffect(() => (disabled ? repeat.cancel() : () => repeat.cancel()), [repeat, disabled]);

  const { face: Face, accessibilityLabel } = item;
  const common = {
    type: 'button' as const,
    className: classNames(styles.key, typeof Face === 'string' && Face.length > 5 && styles.long, className),
    'aria-label': accessibilityLabel,
    // Who taps it types.
    'data-key': accessibilityLabel,
    disabled,
    children: typeof Face === 'string' ? Face : <Face size={18} />,
  };
  if ('modifier' in item) {
    return (
      <button
        {...common}
        aria-pressed={modifiers[item.modifier]}
        onClick={() => interactions.toggleModifier(item.modifier)}
      />
    );
  }
  return (
    <button
      {...common}
      onPointerDown={({ button, pointerType }) => {
        if (button === 0) repeat.hold(item.value, pointerType === 'touch');
      }}
      onPointerUp={() => repeat.release()}
      onPointerLeave={() => repeat.cancel()}
      onPointerCancel={() => repeat.cancel()}
      onContextMenu={(event) => event.preventDefault()}
      // Enter, Space and screen readers click without a pointer.
      onClick={({ detail }) => detail === 0 && interactions.pressKey(item.value)}
    />
  );
}
