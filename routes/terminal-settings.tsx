export { TerminalSettingsScreen as default } from '#settings/terminal/terminal-settings-screen.tsx';
