import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import { type DockPanel, type DockTool, type DockToolProps, dockTools } from './dock-tools.tsx';

export const offeredTools = (session: TerminalSessionController): DockTool[] =>
  dockTools.filter(({ isOffered }) => isOffered?.(session) ?? true);

/** Where a way to a tool ends at a session without it, the first one shows. */
export function offeredPanel(session: TerminalSessionController, id: string): DockPanel | undefined {
  const panels = offeredTools(session).filter((tool) => 'Panel' in tool);
  return panels.find((panel) => panel.id === id) ?? panels[0];
}

export function openTool(tool: DockTool, { session, interactions }: DockToolProps): void {
  if ('Panel' in tool) interactions.showPanel(tool.id);
  else if ('Overlay' in tool) interactions.openOverlay(tool.id);
  else {
    interactions.dismissKeyboard();
    tool.open(session);
  }
}
