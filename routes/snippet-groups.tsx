export { SnippetGroupsScreen as default } from '#hosts/snippets/snippet-groups-screen.tsx';
