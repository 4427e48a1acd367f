import { Keyboard, KeyboardOff } from 'lucide-react';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { useInteractionState } from '#terminal/interaction/use-interaction-state.ts';
import { useTranslation } from '#ui/language/use-translation.ts';
import { ToolbarButton } from './toolbar-button.tsx';

export function KeyboardToggleButton({ interactions }: { interactions: TerminalInteractions }) {
  const { t } = useTranslation('tools');
  const { keyboardVisible } = useInteractionState(interactions);
  return (
    <ToolbarButton
      icon={keyboardVisible ? KeyboardOff : Keyboard}
      accessibilityLabel={t(
        keyboardVisible ? 'terminalKeyboard.hideKeyboard' : 'terminalKeyboard.showKeyboard',
      )}
      onPress={() => interactions.toggleKeyboard()}
    />
  );
}
