export { SnippetFormScreen as default } from '#hosts/snippets/snippet-form-screen.tsx';
