export { SessionsScreen as default } from '#terminal/sessions/sessions-screen.tsx';
