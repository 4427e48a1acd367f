export { HostGroupsScreen as default } from '#hosts/groups/host-groups-screen.tsx';
