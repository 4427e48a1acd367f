export { CredentialFormScreen as default } from '#hosts/credentials/credential-form-screen.tsx';
