export { PortForwardRuleScreen as default } from '#tools/port-forwards/port-forward-rule-screen.tsx';
