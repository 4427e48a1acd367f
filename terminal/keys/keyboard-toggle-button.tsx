import { Keyboard, KeyboardOff } from 'lucide-react';
import { useTranslation } from '../../ui/language/use-translation.ts';
import type { TerminalInteractions } from '../interaction/terminal-interactions.ts';
import { useInteractionState } from '../interaction/use-interaction-state.ts';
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
