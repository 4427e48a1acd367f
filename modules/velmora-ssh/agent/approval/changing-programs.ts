import type { Word } from './command-line.ts';
import { combineRisks, type Risk, risk } from './risk.ts';

/** Null: grave. `write` judges a file or folder that changes. */
type ChangingProgram = (args: Word[], write: (path: Word) => Risk) => Risk | null;

/** Programs that change something, as far as it is clear what. All else that they can do is grave. */
export const changingPrograms: Record<string, ChangingProgram> = {
  mkdir: withFiles(/^-[pv]+$/, 'revertible'),
  touch: withFiles(/^-[acm]+$/, 'revertible'),
  rmdir: withFiles(/^$/, 'revertible'),
  rm: withFiles(/^-[fiv]+$/),
  unlink: withFiles(/^$/),
  mv: withFiles(/^-[finuv]+$/),
  cp: withFiles(/^-[finuvpraR]+$/),
  tee: withFiles(/^-a$/),
  truncate: withFiles(/^-s\d+$/),
  gzip: withFiles(/^-[kfv\d]+$/),
  gunzip: withFiles(/^-[kfv]+$/),
  chmod: withFiles(/^-v$/, 'risky', 1),
  chown: withFiles(/^-v$/, 'risky', 1),
  chgrp: withFiles(/^-v$/, 'risky', 1),
  sed(args, write) {
    const [option, script, ...files] = args;
    const isPlain = /^s([/|#,])(?:(?!\1)[^\\\n]|\\[^\n])*\1(?:(?!\1)[^\\\n]|\\[^\n])*\1[gi\d]*$/;
    if (!/^-i(\.\w+)?$/.test(option?.text ?? '') || !isPlain.test(script?.text ?? '') || !files.length)
      return null;
    return combineRisks(files.map(write));
  },
  systemctl([action, ...units]) {
    return /^(start|stop|restart|reload|try-restart|reload-or-restart|enable|disable)$/.test(
      action?.text ?? '',
    )
      ? switchServices(units.filter(({ text }) => text !== '--now'))
      : null;
  },
  service: ([unit, action, ...more]) =>
    unit && !more.length && /^(start|stop|restart|reload)$/.test(action?.text ?? '')
      ? switchServices([unit])
      : null,
  docker: switchContainers,
  podman: switchContainers,
  apt: installPackages,
  'apt-get': installPackages,
  dnf: installPackages,
  yum: installPackages,
  kill(args) {
    const [signal] = args;
    const processes = /^-(\d+|[A-Z]+)$/.test(signal?.text ?? '') ? args.slice(1) : args;
    const ids = processes.map(({ text }) => text);
    // A number says nothing about what ends: it may be the server of this very connection.
    return ids.length && ids.every((id) => /^[1-9]\d+$/.test(id)) ? risk('risky', ids, ids) : null;
  },
  curl(args) {
    const options =
      /^(-[sSLIivfk]+|--(silent|show-error|location|head|include|fail|verbose|compressed|max-time=\d+|connect-timeout=\d+))$/;
    return visit(args, options);
  },
  wget: (args) => visit(args, /^(-q?O-|-q|--spider)$/),
  ping: (args) => lookUp(args, /^(-[46nq]|-[ciW]\d*)$/),
  dig: (args) => lookUp(args, /^$/),
  nslookup: (args) => lookUp(args, /^$/),
  host: (args) => lookUp(args, /^$/),
  traceroute: (args) => lookUp(args, /^-[46n]$/),
};

function withFiles(options: RegExp, level: 'revertible' | 'risky' = 'risky', firstFile = 0): ChangingProgram {
  return (args, write) => {
    const files = args.filter(({ text }) => !text.startsWith('-')).slice(firstFile);
    const isKnown = args.every(({ text }) => !text.startsWith('-') || options.test(text));
    if (!isKnown || !files.length) return null;
    const writes = combineRisks(files.map(write));
    return writes.level === 'grave' ? writes : { ...writes, level };
  };
}

/** Without these nobody may get in any more, or the machine goes down. */
const lifelines =
  /ssh|dropbear|telnet|network|net[-_]|dhc|wpa|wicked|connman|iwd|resolv|dns|unbound|bind|named|firewall|ufw|nftables|iptables|fail2ban|vpn|wireguard|wg-|tailscale|zerotier|cloudflared|frp|ngrok|strongswan|ipsec|tinc|nebula|systemd|dbus|polkit|getty|login|cloud-init|cockpit|teleport|webmin|xrdp|vnc|sssd|nslcd|winbind|autofs|multipath|iscsi|libvirt|qemu|agent|rescue|emergency|initrd|shutdown|reboot|halt|poweroff|kexec|\.(target|mount|swap|scope|slice|path|socket|automount)$/i;

function switchServices(units: Word[]): Risk | null {
  const names = units.map(({ text }) => text);
  const isClear = names.every((name) => /^\w[\w@.:-]*$/.test(name) && !lifelines.test(name));
  return names.length && isClear ? { ...risk('revertible', names), startsPrograms: true } : null;
}

function switchContainers([action, ...containers]: Word[]): Risk | null {
  const isSwitch = /^(start|stop|restart|pause|unpause)$/.test(action?.text ?? '');
  return isSwitch ? switchServices(containers) : null;
}

function installPackages([action, ...args]: Word[]): Risk | null {
  const options = /^(-[yq]+|--(yes|assume-yes|no-install-recommends|quiet))$/;
  const names = args.map(({ text }) => text).filter((text) => !options.test(text));
  if (action?.text === 'update') return names.length ? null : risk('risky');
  // A name that ends in "-" is removed; one with a slash is a file.
  const isClear = names.every((name) => /^[a-z\d][a-z\d+.:-]*[a-z\d+]$/i.test(name) && !lifelines.test(name));
  return action?.text === 'install' && names.length && isClear ? risk('risky', names) : null;
}

const thisMachine = /^(https?:\/\/)?(localhost|127\.0\.0\.1|\[::1\])(:\d+)?(\/[^@]*)?$/i;

/** An address can carry away what stands in it, so only those of the user are free. */
function visit(args: Word[], options: RegExp): Risk | null {
  const addresses = args.map(({ text }) => text).filter((text) => !options.test(text));
  // Programs differ in how they read an address with an "@" or "#" in it.
  const isClear = addresses.every((text) => /^[\w[][\w:/[\].?=&%,~+-]*$/.test(text));
  if (!addresses.length || !isClear) return null;
  return risk(
    'revertible',
    addresses,
    addresses.filter((address) => !thisMachine.test(address)),
  );
}

/** Names travel through the network, too. */
function lookUp(args: Word[], options: RegExp): Risk | null {
  const names = args.map(({ text }) => text).filter((text) => !options.test(text) && !/^\d$/.test(text));
  const isClear = names.every((name) => /^[\w:][\w.:-]*$/.test(name));
  return names.length && isClear ? risk('revertible', names, names) : null;
}
