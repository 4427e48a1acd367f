export { AIChatScreen as default } from '#ai/chat/ai-chat-screen.tsx';
