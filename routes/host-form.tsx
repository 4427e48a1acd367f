export { HostFormRoute as default } from '../hosts/host-form-route.tsx';
