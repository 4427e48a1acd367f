export { HostFormRoute as default } from '#hosts/host-form/host-form-route.tsx';
