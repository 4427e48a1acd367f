export { KeywordHighlightRuleScreen as default } from '#settings/highlights/keyword-highlight-rule-screen.tsx';
