export { NetworkProxiesScreen as default } from '#hosts/proxies/network-proxies-screen.tsx';
