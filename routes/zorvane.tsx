export { ZorvaneScreen as default } from '#settings/bastion/zorvane-screen.tsx';
