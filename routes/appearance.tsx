export { AppearanceSettingsScreen as default } from '#settings/appearance/appearance-settings-screen.tsx';
