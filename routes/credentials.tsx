export { CredentialsScreen as default } from '#hosts/credentials/credentials-screen.tsx';
