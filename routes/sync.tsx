export { SyncScreen as default } from '#sync/screens/sync-screen.tsx';
