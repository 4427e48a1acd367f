export { SyncSettingsScreen as default } from '#sync/screens/sync-settings-screen.tsx';
