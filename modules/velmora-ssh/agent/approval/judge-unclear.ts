import { isClearText, nameOf, type SimpleCommand, type Word, withFolders } from './command-line.ts';
import { type Risk, risk, type TouchedFile } from './risk.ts';

/** What no reviewer may let pass on his own, wherever it stands in a command. Quotes are gone by then. */
const grave: RegExp[] = [
  // Data gone for good
  /\brm\b.*(\s-\w*r|--recursive|[*?])|(-exec|xargs)\b.*\brm\b|-delete\b|\b(shred|wipefs|blkdiscard|mkfs\S*|mkswap|\w*fdisk|parted|cryptsetup|[lvp]v(remove|reduce)|vgremove|swapoff|umount|truncate|dropdb|rmtree)\b|\bdd\b.*\bof=|[>\s]\/dev\/(?!null|std)/i,
  /\b(mount|zpool|zfs|mdadm)\b|\b(drop|truncate|delete\s+from|flushall|flushdb|destroy|purge|prune|uninstall)\b|\b(kubectl|helm)\b.*\bdelete\b|\bgit\b.*(clean|reset|push)\b|\b(docker|podman)\b.*\brm\b|\b(apt|apt-get|dnf|yum|apk|pacman|snap)\b.*(remove|erase|\bdel\b|\s-R|-(\s|$))/i,
  // The machine down, or nobody in any more
  /\b(reboot|shutdown|poweroff|halt|kexec|telinit|init\s+\d|isolate|rescue|emergency|killall|pkill|skill)\b|\bkill\b.*\s-?1\b/i,
  /\b(iptables|ip6tables|nft|ufw|firewall-cmd|ifup|ifdown|ifconfig|nmcli|netplan\s+(apply|try|set)|route|ip\s+\S+\s+(set|add|del|flush)|ip\s+(link|l|addr|a|route|r)\b)/i,
  /\b(passwd|chpasswd|(user|group)(add|del|mod)|(add|del)(user|group)|visudo|sudoers|chsh|chage|vipw|authorized_keys|crontab|cron\.\w+|at|batch)\b|\b(chmod|chown|chgrp|setfacl)\b.*\s-\w*R/,
  /\b(rm|mv|cp|ln|tee|sed|chmod|chown|chgrp|install|truncate)\b.*\/(etc\/(ssh|pam|passwd|group|fstab|security|systemd|init)|s?bin|boot|lib\d*)\b/,
  /\b(systemctl|service|rc-service|docker|podman)\b.*(ssh|dropbear|network|dhc|wpa|resolv|firewall|ufw|tables|vpn|wireguard|wg-|tailscale|zerotier|cloudflared|systemd|dbus|login|getty|cockpit|mount|target)/i,
  // What it does shows only when it runs
  /\beval\b|\bsource\b|base(64|32)\b.*(-d|-D|--decode)|\bxxd\b.*-r|\|\s*(sudo\s+)?\S*(sh|python\d?|perl|ruby|node|php)\b|\/dev\/(tcp|udp)|\bsystem\s*\(|[<>]\(|\b(LD_PRELOAD|PATH|BASH_ENV)=/,
  /(^|[;&|({\n]|\b(do|then|else|sudo|env|exec|xargs|nohup|time|-c)\s)\s*["']?[$`*?]/,
];

/** They carry away whatever stands in their arguments. */
const networkPrograms =
  /\b(curl|wget|nc|ncat|netcat|socat|ssh|scp|sftp|rsync|ftp|lftp|telnet|mail\w*|sendmail|dig|host|nslookup|ping|traceroute|mtr|whois|getent|openssl|ss|lsof|resolvectl|https?)\b/;

/** Interpreters and tools of projects run what lies on the server, where the agent may have changed it. */
const runsFiles =
  /^(.*\/.*|\.|source|(ba|da|z|k|fi)?sh|python[\d.]*|perl|ruby|node|php|make|npm|npx|yarn|pnpm|mvn|gradle|cargo|go|composer|rake|bundle|git|ansible\S*|docker-compose)$/;

/** Anything that isn't known to only read. */
export function judgeUnclear(source: string, line: SimpleCommand[] | null): Risk {
  const bare = source.replace(/["'\\]/g, '').replace(/\$\{?IFS\}?/g, ' ');
  const isHidden = line?.some(({ words: [program] }) => !program || !nameOf(program));
  if (!source.trim() || !isClearText(source) || isHidden || grave.some((each) => each.test(bare)))
    return risk('grave');
  if (!line) return risk(networkPrograms.test(bare) ? 'grave' : 'unclear', { startsPrograms: true });
  const files = [...withFolders(line, ['~'])].flatMap(({ command, folders }) => {
    const { words, reads, writes } = command;
    const operands = [...words.slice(1), ...reads, ...writes].filter(({ text }) =>
      /^[^-\0][^\0]*$/.test(text),
    );
    return folders.flatMap((folder) =>
      operands.map(({ text }): TouchedFile => ({ path: text, folder, use: 'unclear', isAsRoot: false })),
    );
  });
  return risk('unclear', {
    files,
    addresses: line.flatMap(({ words }) => addressesOf(words)),
    startsPrograms: line.some(({ words: [program] }) => program && runsFiles.test(nameOf(program) ?? '/')),
  });
}

function addressesOf(words: Word[]): string[] {
  const texts = words.map(({ text }) => text);
  if (!texts.some((text) => networkPrograms.test(text))) return [];
  return texts.filter(
    (text) => /[.:@\0]/.test(text) && !/^(https?:\/\/)?(localhost|127\.0\.0\.1)([:/][\w/.-]*)?$/.test(text),
  );
}
