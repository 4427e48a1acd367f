export type HostLogoCategory = 'system' | 'cloud' | 'device';

export interface BuiltinHostLogoOption {
  key: BuiltinHostLogoKey;
  label: string;
  category: HostLogoCategory;
  /** More words by which it is found. */
  aliases: readonly string[];
}

export type BuiltinHostLogoKey = keyof typeof logos;

type Logo = readonly [label: string, category: HostLogoCategory, ...aliases: string[]];

/** Hosts keep these keys, also on other devices: none may go. Each has its picture in `assets/logos/`. */
const logos = {
  alinux: ['Alibaba Cloud Linux', 'system', 'aliyun linux'],
  aliyun: ['Alibaba Cloud', 'cloud', 'aliyun', '阿里云'],
  alpine: ['Alpine Linux', 'system'],
  amzn: ['Amazon Linux', 'system', 'aws'],
  apple: ['macOS', 'system', 'apple', 'mac'],
  arch: ['Arch Linux', 'system'],
  armbian: ['Armbian', 'system'],
  bytebase: ['Bytebase', 'device'],
  centos: ['CentOS', 'system'],
  cloudcone: ['CloudCone', 'cloud'],
  cloudflare: ['Cloudflare', 'cloud'],
  cmcc: ['China Mobile', 'cloud', '中国移动'],
  ct: ['China Telecom', 'cloud', '中国电信'],
  ctyun: ['China Telecom Cloud', 'cloud', '天翼云'],
  cu: ['China Unicom', 'cloud', '中国联通'],
  debian: ['Debian', 'system'],
  dsm: ['Synology DSM', 'device'],
  esxi: ['VMware ESXi', 'device'],
  fedora: ['Fedora', 'system'],
  gcloud: ['Google Cloud', 'cloud', 'gcp'],
  gcore: ['Gcore', 'cloud'],
  ggy: ['GGY', 'cloud'],
  'ggy-icon': ['GGY Icon', 'cloud', 'ggy'],
  kali: ['Kali Linux', 'system'],
  linux: ['Linux', 'system'],
  mikrotik: ['MikroTik', 'device', 'routeros'],
  opencloud: ['OpenCloud', 'cloud'],
  opensuse: ['openSUSE', 'system', 'suse'],
  openwrt: ['OpenWrt', 'device'],
  pfsense: ['pfSense', 'device'],
  pve: ['Proxmox VE', 'device', 'proxmox'],
  qcloud: ['Tencent Cloud', 'cloud', '腾讯云'],
  qnap: ['QNAP', 'device'],
  redhat: ['Red Hat', 'system', 'rhel'],
  rocky: ['Rocky Linux', 'system'],
  synology: ['Synology', 'device', '群晖'],
  ubuntu: ['Ubuntu', 'system'],
  ucloud: ['UCloud', 'cloud'],
  unraid: ['Unraid', 'device'],
  vm: ['VM', 'device', 'virtual machine'],
  vmb: ['VMB', 'device', 'virtual machine'],
  vmw: ['VMware', 'device'],
  vultr: ['Vultr', 'cloud'],
  vyos: ['VyOS', 'device'],
  wheel: ['Wheel', 'device', 'server'],
  win11: ['Windows 11', 'system'],
  win7: ['Windows 7', 'system'],
  windows: ['Windows', 'system'],
  zenlayer: ['Zenlayer', 'cloud'],
} as const satisfies Record<string, Logo>;

export const builtinHostLogoOptions: readonly BuiltinHostLogoOption[] = Object.entries<Logo>(logos).map(
  ([key, [label, category, ...aliases]]) => ({ key: key as BuiltinHostLogoKey, label, category, aliases }),
);

/** The logo that a host's text names: "ubuntu", and as other clients write it, "builtin:Ubuntu.png". */
export function resolveBuiltinHostLogoKey(value = ''): BuiltinHostLogoKey | null {
  const key = value
    .trim()
    .toLowerCase()
    .replace(/^(builtin|logos)[/:]/, '')
    .replace(/\.[a-z0-9]+$/, '');
  return Object.hasOwn(logos, key) ? (key as BuiltinHostLogoKey) : null;
}
