export { SnippetGroupFormScreen as default } from '#hosts/snippets/snippet-group-form-screen.tsx';
