export { ApplicationSettingsScreen as default } from '#settings/appearance/application-settings-screen.tsx';
