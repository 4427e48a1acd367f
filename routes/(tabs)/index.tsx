export { HostsScreen as default } from '#hosts/host-list/hosts-screen.tsx';
