export { SettingsScreen as default } from '#settings/hub/settings-screen.tsx';
