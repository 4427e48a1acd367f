/** The first match counts: many systems name the one they are made from. */
const logos: [RegExp, string][] = [
  [/routeros/, 'mikrotik'],
  [/windows/, 'windows'],
  [/darwin|mac ?os/, 'apple'],
  [/armbian/, 'armbian'],
  [/ubuntu/, 'ubuntu'],
  [/debian/, 'debian'],
  [/centos/, 'centos'],
  [/rocky/, 'rocky'],
  [/almalinux/, 'alinux'],
  [/red ?hat|^rhel$/, 'redhat'],
  [/amazon|^amzn$/, 'amzn'],
  [/fedora/, 'fedora'],
  [/alpine/, 'alpine'],
  [/arch/, 'arch'],
  [/opensuse|^suse$/, 'opensuse'],
  [/openwrt/, 'openwrt'],
  [/kali/, 'kali'],
  [/linux/, 'linux'],
];

/** The built-in logo for what a server says about its system. */
export function resolveDetectedOSLogo(system: string): string | undefined {
  const text = system.trim().toLowerCase();
  return logos.find(([pattern]) => pattern.test(text))?.[1];
}
