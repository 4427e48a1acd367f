export { PortForwardingScreen as default } from '#tools/port-forwards/port-forwarding-screen.tsx';
