export { SnippetsScreen as default } from '#hosts/snippets/snippets-screen.tsx';
