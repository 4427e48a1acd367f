export { MoreScreen as default } from '#ui/more/more-screen.tsx';
