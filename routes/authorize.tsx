export { OfficialAuthorizeScreen as default } from '#settings/account/official-authorize-screen.tsx';
