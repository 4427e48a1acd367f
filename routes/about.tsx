export { VersionSettingsScreen as default } from '#settings/about/version-settings-screen.tsx';
