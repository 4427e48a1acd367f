/** For what takes a colour as a value in code; styles name the variables themselves. They follow the scheme. */
export const appColors = {
  text: 'var(--color)',
  textSecondary: 'var(--color-muted)',
  background: 'var(--background)',
  backgroundElement: 'var(--surface)',
  backgroundSelected: 'var(--surface-selected)',
  border: 'var(--border-color)',
  separator: 'var(--separator-color)',
  primary: 'var(--accent)',
  primaryPressed: 'var(--accent-pressed)',
  primaryMuted: 'var(--accent-soft)',
  success: 'var(--success)',
  warning: 'var(--warning)',
  danger: 'var(--danger)',
  terminalBackground: 'var(--terminal-background)',
  terminalText: 'var(--terminal-text)',
} as const;
