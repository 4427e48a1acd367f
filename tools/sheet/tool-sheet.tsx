import type { ReactNode } from 'react';
import { terminalColors } from '#terminal/terminal-colors.ts';
import { useResolvedTerminalTheme } from '#terminal/use-terminal-theme.ts';
import { AppPageSheet } from '#ui/controls/app-page-sheet.tsx';
import type { SheetPresence } from '#ui/controls/kept.tsx';
import { NavigationBar } from '#ui/controls/navigation-bar.tsx';
import { PageScroll } from '#ui/controls/page-scroll.tsx';

interface ToolSheetProps extends SheetPresence {
  title: string;
  subtitle?: string | undefined;
  closeLabel?: string;
  /** At the end of the header. */
  action?: ReactNode;
  onClose: () => void;
  children: ReactNode;
}

/** Above the terminal, in its colours. */
export function ToolSheet({
  visible,
  title,
  subtitle,
  closeLabel,
  action,
  onClose,
  onClosed,
  children,
}: ToolSheetProps) {
  return (
    <AppPageSheet
      visible={visible}
      accessibilityLabel={title}
      keyboardAware={false}
      frameStyle={terminalColors(useResolvedTerminalTheme())}
      onClose={onClose}
      onClosed={onClosed}
    >
      <NavigationBar
        variant="sheet"
        title={title}
        hasName
        subtitle={subtitle}
        backAccessibilityLabel={closeLabel}
        onBack={onClose}
        action={action}
      />
      <PageScroll contentContainerStyle={{ gap: 18, maxWidth: 720, paddingInline: 16, paddingTop: 8 }}>
        {children}
      </PageScroll>
    </AppPageSheet>
  );
}
