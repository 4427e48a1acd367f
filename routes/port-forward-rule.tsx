export { RuleFormScreen as default } from '#tools/port-forwards/rule-form-screen.tsx';
