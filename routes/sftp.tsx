export { SFTPScreen as default } from '#sftp/sftp-screen.tsx';
