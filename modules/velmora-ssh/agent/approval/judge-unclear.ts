import { changesDelicate } from './changes-delicate.ts';
import {
  isClearText,
  isMixed,
  longestCommand,
  NotUnderstood,
  nameOf,
  readCommandLine,
  type SimpleCommand,
  textOf,
  type Word,
  withFolders,
} from './command-line.ts';
import { holdsSecrets, isDelicate, isElsewhere } from './places.ts';
import { type Risk, risk } from './risk.ts';

/** What starts the program behind it, with its own options. */
const starter = String.raw`(?:!|\b(?:if|elif|while|until|do|then|else|coproc|trap|sudo|doas|env|exec|command|xargs|nohup|time|nice|ionice|timeout|setsid|stdbuf|busybox|chroot|watch|flock|systemd-run))(?:\s+(?:-\S+(?:\s+[\w.:-]+)?|[\d/]\S*|\w+=\S*)){0,4}\s`;
/** Where the name of a program stands, also in a text that a shell is to run. */
const begin = String.raw`(?:^|[;&|({\n]|\$\(|sh\s+-\w*c\s|\s-(?:exec|ok)(?:dir)?\s|${starter})\s*(?:[\w./-]{0,80}/)?`;
const programs = (names: string) => new RegExp(`${begin}(?:${names})(?![\\w-])`, 'i');

/** What no reviewer may let pass without the user. Quotes are gone by then. */
const grave: RegExp[] = [
  // Data gone for good
  programs(
    String.raw`shred|wipefs|blkdiscard|mkfs\S*|mkswap|\w*fdisk|parted|cryptsetup|[lvp]v(?:remove|reduce)|vgremove|swapoff|u?mount|truncate|dropdb|zpool|zfs|mdadm`,
  ),
  /\brm\b.*(\s-\w*r|--recursive|[*?$])|(-exec|xargs)\b.*\brm\b|-delete\b|\bdd\b.*\bof=|[>\s]\/dev\/(?!null|std)|\brmtree\b/i,
  /\bdrop\s+(database|table|schema|user)\b|\btruncate\b|\bupdate\s\S+\sset\b(?!.*\swhere\s)|\bdelete\s+from\b|\b(flushall|flushdb)\b|\b(kubectl|helm)\b.*\b(delete|uninstall)\b|\b(terraform|vagrant|virsh)\b.*\bdestroy\b|\bgit\b.*\s(clean|reset|push)\b|\b(docker|podman)\b.*\s(rm|prune|down)\b|\b(apt|apt-get|dnf|yum|apk|pacman|snap)\b.*(remove|purge|erase|\bdel\b|\s-R|-(\s|$))/i,
  // Many a tool calls it like this.
  /(^|[\s.(_])(del|delete\w*|destroy\w*|drop\w*|purge|wipe\w*|erase|uninstall|forget|prune|terminate\S*|undefine|reset(?![\w-])|kill-\w+|remove\w*|unlink\w*|rm_\w+|rmSync)\b|\s--(del(ete\S*)?|remove-\S+|purge|prune|erase|vacuum-\w+)\b|\s-XDELETE\b|\b_shutdown\b/i,
  /\bgit\b.*\s(restore|gc|checkout\s.*(--|\.)(\s|$)|stash\s+(drop|clear)|branch\s.*-D)|\brclone\b.*\ssync\b|\bdpkg\b.*\s-\w*[rP]\b|\brpm\b.*\s-\w*e|\bzip\b.*\s-\w*m|\s-sdel\b|\bfallocate\b.*\s-\w*[cpz]/,
  // A file emptied
  /\b(cp|mv|cat|tee|ln|install)\b[^;|&]*\s\/dev\/(null|zero)\b|(^|[;&|(])\s*(:|true)?\s*>(?![>&])/,
  // A second name for a file, by which it could be changed unseen
  /(?<![\w-])ln\b(?![^;|&\n]*\s(-\w*s|--sy))|\bcp\b[^;|&\n]*\s(-\w*l|--li)/,
  // The machine down, or nobody in any more
  programs(
    String.raw`reboot|shutdown|poweroff|halt|kexec|telinit|init|killall|pkill|skill|ip6?tables\S*|nft|ufw|firewall-cmd|ifup|ifdown|ifconfig|nmcli|netplan|route|ip|tc|bridge|brctl|ethtool|wg(?:-quick)?|tailscale|cloudflared|openvpn|wpa_cli|rmmod|insmod|modprobe|ipset|ebtables|arptables|killall5|nsenter|chattr|do-release-upgrade|g?passwd|chpasswd|pam-auth-update|dhclient|dhcpcd|networkctl|resolvectl|fsfreeze|rfkill|authselect|update-rc\.d|chkconfig|ipmitool|[vl][gv]change|(?:user|group)(?:add|del|mod)|(?:add|del)(?:user|group)|visudo|chsh|chage|vipw|crontab|at|batch`,
  ),
  /\bkill\b.*(\s-?1\b|[$`])|\bfuser\b.*\s-\w*k|\bsysrq|\bsysctl\b.*\bnet\b.*=|(>|\btee\b.*\s)\s*\/(proc|sys)\/|\b(systemctl|service)\b.*[*?[]|\bkubectl\b.*\sdrain\b|\b(shutdown|reboot|poweroff|wipefs|blkdiscard|mkfs)\b|(>|\b(tee|cp|mv|rm|sed|chmod|chown)\b).*\b(sudoers|authorized_keys|cron\.\w+)\b|\b(chmod|chown|chgrp|setfacl)\b.*\s-\w*R/i,
  /\b(rm|mv|cp|ln|tee|sed|chmod|chown|chgrp|install)\b.*[\s>]\/(etc\/(ssh|pam|passwd|group|fstab|security|systemd|init)|boot|(usr\/(local\/)?)?(s?bin|lib\d*))\b/,
  /\b(systemctl|service|rc-service)\b.*(reboot|poweroff|halt|kexec|suspend|hibernate|slice|isolate|rescue|emergency|ssh|dropbear|network|dhc|wpa|resolv|firewall|ufw|tables|vpn|wireguard|wg-|tailscale|zerotier|cloudflared|systemd|dbus|login|getty|cockpit|mount|target)|\bsystemctl\b[^;&|\n]* (default|exit|kill|sleep|hybrid-sleep)\b/i,
  // A container with the rights of the machine, or its files
  /\b(docker|podman)\b.*\s(--privileged|--pid|--mount|(-v|--volume)[\s=]?\/(?!(srv|opt|home|data|var\/(www|log|lib))\b))/,
  // Given away for all to have
  /\s(publish|push|upload|gist|(--)?send-keys)(\s|$)/,
  programs('ngrok|croc|wormhole|tftp|nsupdate|lpr?'),
  // What it does shows only when it runs
  programs(
    String.raw`builtin|enable|eval|hash|pushd|source|\.(?=\s)|(?:[a-z][\w.-]*)?(?:[$\`*?%]|\{[^\s{}]*,).*`,
  ),
  new RegExp(
    String.raw`\|([^|;&]*${starter})?\s*\S*(sh|python\d?|perl|ruby|node|php|nc|ncat|netcat|socat|telnet)\b`,
  ),
  /base(64|32)\b.*(-d|-D|--decode)|\bxxd\b.*-r|\/dev\/(tcp|udp)|\/inet\d?\/|\b(atob|eval|exec(File|ute)?(Sync)?|popen|shell_exec|spawn(Sync)?|system)\s*\(|\bsubprocess\b|\s-\{|b64decode|fromhex|unhexlify|fromCharCode|[<>]\(|\b(LD_PRELOAD|PATH|BASH_ENV)=|\w_proxy\b|\bTZ=\//,
];

/** For them any word may be another machine: "backup", and "3627734734" for an address. */
const callers =
  'arping|autossh|curl|delv|dig|drill|finger|fping|host|hping3|https?|kdig|l?ftp|logger|lynx|mosh|mtr|nc|ncat|netcat|nmap|nslookup|ntpdate|ping|rdate|rlogin|rpcinfo|rsh|s?ftp|showmount|siege|snmp\\w+|socat|ssh|ssh-copy-id|sshfs|swaks|systemd-resolve|tcptraceroute|telnet|traceroute|w3m|wget|whois|xh';
const takesNames = new RegExp(`^(.*/)?(${callers})$`);
/** They carry away whatever stands in their arguments. */
const networkPrograms = new RegExp(
  String.raw`\b(${callers}|scp|rsync|rclone|mail\w*|mutt|sendmail|borg|arp|getent|openssl|ss|lsof|resolvectl|[Ss]ocket|urllib\w*)\b|\brequests\.|\bfetch\(|\b(IO::Socket|LWP|Net::|TCPSocket|fsockopen)`,
);
const mayBeHost = /^(?!(GET|POST|PUT|PATCH|HEAD|\d{1,6}|localhost(\/.*)?)$)(\w[\w-]*(\/.*)?|\+\w+=\w{6,})$/;

/** Interpreters and tools of projects run what lies on the server, where the agent may have changed it. */
const runsFiles =
  /^((sudo|env|nice|nohup|time|timeout)( ([-\d]|[a-zA-Z]\w*=)\S*)* )*(\S*\/\S*|\.|source|\w*sh|python[\d.]*|perl|ruby|node|deno|bun|php\S*|java|make|npm|npx|yarn|pnpm|mvn|gradle|cargo|go|composer|rake|bundle|uv|poetry|tox|pytest|jest|git|ansible\S*|docker[ -](compose|build))( |$)/;

/** What the user has to allow, or a reviewer where its mistake could be borne. */
export function judgeUnclear(source: string, touched = ''): Risk {
  // A link leads there, or a name that only the running shell knows.
  const path = touched.replace(/^\w+ (?=\/)/, '');
  const isHidden = path.startsWith('/') && !source.includes(path.replace(/.*\//s, ''));
  if (isHidden && (holdsSecrets(path) || isDelicate(path))) return risk('grave');
  try {
    return judgeLine(source, readCommandLine(source));
  } catch (error) {
    if (error instanceof NotUnderstood) return risk('grave');
    throw error;
  }
}

function judgeLine(source: string, line: SimpleCommand[] | null): Risk {
  const bare = source
    .replace(/\\\n|["'\\]/g, '')
    .replace(/\$\{?IFS\}?/g, ' ')
    // The rules would go through a long blank anew from each place in it.
    .replace(/\s{2,}/g, (blank) => (blank.includes('\n') ? '\n' : ' '));
  // A line may also end within quotes.
  const texts = [bare, (line ?? []).map(({ words }) => textOf(words)).join('\n')];
  const isHidden = line?.some(
    ({ words, reads, writes }) =>
      !words[0] ||
      !nameOf(words[0]) ||
      [...words, ...reads, ...writes].some(isMixed) ||
      /^(?!cd [^\s*?[-][^\s*?[]*$)(.* )?cd( |$)/.test(textOf(words)),
  );
  if (
    !source.trim() ||
    source.length > longestCommand ||
    !isClearText(source) ||
    isHidden ||
    texts.some((text) => changesDelicate(text) || grave.some((each) => each.test(text)))
  )
    return risk('grave');
  if (!line) {
    // Nobody sees which file or folder that is, nor which project's programs git would start.
    const isBlind = />\s*\$|\bcd\s[^;&|]*\$|\bgit\b/.test(bare);
    const words = [bare, bare.replace(/\{.*?\}|\$\w+/g, '*')].flatMap((text) =>
      text.split(/[^\w.~/*?[\]:-]+/),
    );
    // A folder may be the one to look in next.
    const isFar = words.some((word) => isElsewhere('~', `${word}/x`));
    return risk(isBlind || isFar || networkPrograms.test(bare) ? 'grave' : 'unclear', {
      startsPrograms: true,
    });
  }
  const isFar = [...withFolders(line, ['~'])].some(({ command: { words, reads, writes }, folders }) =>
    folders.some(
      (folder) =>
        // Only the running shell knows a folder like "$(hostname)".
        folder.includes('\0') ||
        [...words.slice(1), ...reads, ...writes].some(({ text, isPattern }) =>
          isElsewhere(folder, isPattern ? text : text.replace(/[*?[]/g, 'x')),
        ),
    ),
  );
  if (isFar) return risk('grave');
  return risk('unclear', {
    addresses: line.flatMap(({ words }) => addressesOf(words)),
    startsPrograms: line.some(({ words }) => runsFiles.test(textOf(words))),
  });
}

/** "-h backup", "--host=backup", "host=backup user=bob" */
const databaseHost =
  /\b(?:psql|pg_\w+|mysql\w*|mariadb\S*|redis-cli|valkey-cli|mongo\w*) (?:.* )?(?:-h ?|--host[ =]|\S*host(?:addr)?=)([^\s_]+)/;

const ownAddress = /^(https?:\/\/)?(localhost|127\.0\.0\.1)([:/][\w/.-]*)?$/;

function addressesOf(words: Word[]): string[] {
  const texts = words.map(({ text }) => text);
  const found = databaseHost.exec(textOf(words))?.slice(1) ?? [];
  if (texts.some((text) => networkPrograms.test(text) || text.includes('://'))) {
    const names = texts.slice(texts.findIndex((text) => takesNames.test(text)) + 1 || texts.length);
    found.push(
      ...names.filter((text) => mayBeHost.test(text)),
      ...texts.filter((text) => /[.:@\0]/.test(text)),
    );
  }
  return found.filter((text) => !ownAddress.test(text));
}
