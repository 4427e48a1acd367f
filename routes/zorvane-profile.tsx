export { ZorvaneProfileScreen as default } from '#settings/bastion/zorvane-profile-screen.tsx';
