export { ZorvaneAuthorizeScreen as default } from '#settings/bastion/zorvane-authorize-screen.tsx';
