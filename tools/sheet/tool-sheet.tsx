import type { ReactNode } from 'react';
import { terminalColors } from '#terminal/terminal-colors.ts';
import { useResolvedTerminalTheme } from '#terminal/use-terminal-theme.ts';
import { AppPageSheet } from '#ui/controls/app-page-sheet.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';

interface ToolSheetProps {
  visible: boolean;
  title: string;
  subtitle?: string | undefined;
  closeLabel?: string;
  /** Something is being done on the server: the sheet stays until it is known how that went. */
  busy?: boolean;
  /** At the end of the header. */
  action?: ReactNode;
  onClose: () => void;
  /** It has gone. */
  onClosed?: () => void;
  children: ReactNode;
}

/** Above the terminal, in its colours. */
export function ToolSheet({
  visible,
  title,
  subtitle,
  closeLabel,
  busy = false,
  action,
  onClose,
  onClosed,
  children,
}: ToolSheetProps) {
  return (
    <AppPageSheet
      visible={visible}
      accessibilityLabel={title}
      dismissible={!busy}
      keyboardAware={false}
      frameStyle={terminalColors(useResolvedTerminalTheme())}
      onClose={onClose}
      onAnimationComplete={(open) => {
        if (!open) onClosed?.();
      }}
    >
      <NavigationBar
        variant="sheet"
        title={title}
        subtitle={subtitle}
        backAccessibilityLabel={closeLabel}
        backDisabled={busy}
        onBack={onClose}
        action={action}
      />
      <PageScroll contentContainerStyle={{ gap: 18, maxWidth: 720, paddingInline: 16, paddingTop: 8 }}>
        {children}
      </PageScroll>
    </AppPageSheet>
  );
}
