import { FilePen, FileText, Globe, ScrollText, Search, Sparkles, SquareTerminal, Wrench } from 'lucide-react';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import type { Icon } from '#ui/controls/icon.ts';

const icons: Record<string, Icon> = {
  terminal_execute: SquareTerminal,
  terminal_wait: SquareTerminal,
  shell_io: SquareTerminal,
  file_read: FileText,
  file_write: FilePen,
  file_edit: FilePen,
  search_hosts: Search,
  command_snippet_read: ScrollText,
  web_fetch: Globe,
  conversation_compact: Sparkles,
};

export function ToolExecutionIcon({ execution, size }: { execution: ToolExecution; size: number }) {
  const ToolIcon = icons[execution.name.trim()] ?? Wrench;
  return <ToolIcon size={size} />;
}
