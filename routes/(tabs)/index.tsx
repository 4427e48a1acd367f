export { HostsScreen as default } from '../../hosts/hosts-screen.tsx';
