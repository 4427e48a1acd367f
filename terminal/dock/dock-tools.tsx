import { Braces, FolderOpen, Grid2x2, Layers, ListFilter, Palette, ServerCog, Sparkles } from 'lucide-react';
import { type ComponentType, lazy } from 'react';
import type { TextPath } from '#core/localization/text-key.ts';
import type { TerminalSessionController } from '#terminal/connection/terminal-session-controller.ts';
import type { TerminalInteractions } from '#terminal/interaction/terminal-interactions.ts';
import { CustomKeysPanel } from '#terminal/keys/custom-keys-panel.tsx';
import { DockerIcon } from '#tools/docker/docker-icon.tsx';
import type { Icon } from '#ui/controls/icon.ts';
import { SnippetsPanel } from './snippets-panel.tsx';
import { ThemesPanel } from './themes-panel.tsx';

export interface DockToolProps {
  session: TerminalSessionController;
  interactions: TerminalInteractions;
}

/** An overlay stays mounted while it slides away. */
export interface DockOverlayProps extends DockToolProps {
  visible: boolean;
  onClose: () => void;
}

interface Entry {
  id: string;
  label: TextPath<'terminalDock'>;
  icon: Icon;
  /** Beside the open terminals, not among the tabs of the open dock. */
  isInTopBar?: true;
  /** Every session has it, unless given. */
  isOffered?: (session: TerminalSessionController) => boolean;
  /** Whether it can be used now; always, unless given. */
  isEnabled?: (session: TerminalSessionController) => boolean;
}

/** Shows in the dock, under the terminal. */
export interface DockPanel extends Entry {
  Panel: ComponentType<DockToolProps>;
  /** A long list, which gets more room. */
  isTall?: true;
}

/** Lies over the terminal. */
interface DockOverlay extends Entry {
  Overlay: ComponentType<DockOverlayProps>;
}

/** Leads to a screen of its own. */
interface DockScreen extends Entry {
  open: (session: TerminalSessionController) => void;
}

export type DockTool = DockPanel | DockOverlay | DockScreen;

const hasServerTools = ({ supportsSSHTools, host }: TerminalSessionController) =>
  supportsSSHTools && !host?.restrictedShell;

/** All that can be done with the shown session, in the order of the buttons. */
export const dockTools: readonly DockTool[] = [
  {
    id: 'sftp',
    label: 'sftp',
    icon: FolderOpen,
    isInTopBar: true,
    isOffered: hasServerTools,
    isEnabled: ({ canOpenSFTP }) => canOpenSFTP,
    open: ({ openSFTP }) => openSFTP(),
  },
  {
    id: 'assistant',
    label: 'aiAssistant',
    icon: Sparkles,
    isInTopBar: true,
    isOffered: ({ supportsSSHTools }) => supportsSSHTools,
    isEnabled: ({ canWrite }) => canWrite,
    Overlay: lazy(async () => ({
      default: (await import('#ai/chat/terminal-ai-chat-modal.tsx')).TerminalAIChatModal,
    })),
  },
  { id: 'keys', label: 'customKeys', icon: Grid2x2, Panel: CustomKeysPanel },
  { id: 'snippets', label: 'snippets', icon: Braces, Panel: SnippetsPanel },
  {
    id: 'tmux',
    label: 'tmux',
    icon: Layers,
    isOffered: hasServerTools,
    Panel: lazy(async () => ({ default: (await import('#tools/tmux/tmux-panel.tsx')).TmuxPanel })),
  },
  {
    id: 'processes',
    label: 'processes',
    icon: ListFilter,
    isTall: true,
    isOffered: hasServerTools,
    Panel: lazy(async () => ({
      default: (await import('#tools/processes/processes-panel.tsx')).ProcessesPanel,
    })),
  },
  {
    id: 'docker',
    label: 'docker',
    icon: DockerIcon,
    isOffered: hasServerTools,
    Overlay: lazy(async () => ({
      default: (await import('#tools/docker/docker-manager-modal.tsx')).DockerManagerModal,
    })),
  },
  {
    id: 'systemd',
    label: 'systemd',
    icon: ServerCog,
    isTall: true,
    isOffered: hasServerTools,
    Panel: lazy(async () => ({ default: (await import('#tools/systemd/systemd-panel.tsx')).SystemdPanel })),
  },
  { id: 'themes', label: 'themes', icon: Palette, Panel: ThemesPanel },
];
