export { HostGroupFormScreen as default } from '#hosts/groups/host-group-form-screen.tsx';
