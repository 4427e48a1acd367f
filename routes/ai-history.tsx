export { AIHistoryScreen as default } from '#ai/history/ai-history-screen.tsx';
