export { AIProfileScreen as default } from '#ai/profile/ai-profile-screen.tsx';
