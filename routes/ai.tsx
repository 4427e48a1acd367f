export { AISettingsScreen as default } from '#ai/settings/ai-settings-screen.tsx';
