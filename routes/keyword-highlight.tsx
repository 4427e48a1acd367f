export { KeywordHighlightScreen as default } from '#settings/highlights/keyword-highlight-screen.tsx';
