import { Keyboard, KeyboardOff } from 'lucide-react';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { useInteractionState } from '#terminal/interaction/use-interaction-state.ts';
import { DockButton } from '#tools/panel/dock-button.tsx';
import { useTranslation } from '#ui/language/use-translation.ts';

export function KeyboardToggleButton({ interactions }: { interactions: TerminalInteractions }) {
  const { t } = useTranslation('tools');
  const { keyboardVisible } = useInteractionState(interactions);
  return (
    <DockButton
      icon={keyboardVisible ? KeyboardOff : Keyboard}
      accessibilityLabel={t(
        keyboardVisible ? 'terminalKeyboard.hideKeyboard' : 'terminalKeyboard.showKeyboard',
      )}
      onPress={() => interactions.toggleKeyboard()}
    />
  );
}
