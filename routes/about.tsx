export { AboutScreen as default } from '#settings/about/about-screen.tsx';
