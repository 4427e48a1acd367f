export { TerminalScreen as default } from '#terminal/terminal-screen.tsx';
