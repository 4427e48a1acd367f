import { posix } from 'node:path';

/** Where a path leads from a folder. The home directory is "~", as its real name isn't known here. */
export function resolvePath(folder: string, path: string): string {
  const start = path.startsWith('~') || path.startsWith('/') ? path : `${folder}/${path}`;
  const isHome = start.startsWith('~');
  const clean = posix.normalize(isHome ? `/~${start.slice(1)}` : start.replace(/^\/+/, '/'));
  const short = clean.replace(/(.)\/$/, '$1');
  // Above the home directory are the homes of others, with all that they hold.
  if (isHome && !/^\/~(\/|$)/.test(short)) return '/home';
  return isHome ? short.slice(1) : short;
}

/** What anybody who looks after a server reads every day. Only there may contents be shown unasked. */
const openPlaces = [
  // Logs: old ones have a number behind their name, and whatever ends in another way is no log but some program's data.
  // No patterns for folders: whose they are could close one whenever it is looked for.
  /^\/var\/log((\/[^/*?[]+)*\/([^/.]+|[^/]*(log|out|err|info|warn|json)|log\.[\w-]+)[\d.*?[\]-]*(gz|xz|bz2|zst|old)?\*?)?$/,
  /^\/(opt|usr\/local)\/([\w.-]+\/){1,3}logs?\/([\w.-]+\/)?[\w.*-]+\.(log|out|err)[\d.*-]*(gz)?\*?$/,
  // Settings of the system, but for those with passwords of network drives (fstab), WLANs (interfaces) and private packages (sources)
  /^\/etc\/(adjtime|aliases|anacrontab|crontab|cron\.d(\/.*)?|debian_version|group|host\.conf|hostname|hosts(\.(allow|deny))?|issue(\.net)?|locale\.(conf|gen)|login\.defs|logrotate\.conf|logrotate\.d(\/.*)?|lsb-release|machine-info|mdadm\/mdadm\.conf|modprobe\.d(\/.*)?|modules|motd|nsswitch\.conf|os-release|passwd|protocols|(redhat|alpine|centos|fedora|rocky|system|\*)-?release|resolv\.conf|rsyslog\.conf|security\/limits\.(conf|d(\/.*)?)|services|shells|ssh\/sshd?_config(\.d(\/.*)?)?|sysctl\.(conf|d(\/.*)?)|systemd\/\w+\.conf|timezone|apt\/apt\.conf(\.d(\/.*)?)?|chrony(\.conf|\/chrony\.conf)|ntp\.conf)$/,
  // Settings of services, known by their names: any other file may say whom they let in
  /^\/etc\/(nginx|apache2|httpd|php|php-fpm\.d|php\.ini|memcached\.conf|fail2ban\/(jail|filter)\.(conf|local|d))$/,
  /^\/etc\/(nginx|apache2|httpd|php|php-fpm\.d|fail2ban\/(jail|filter)\.d)(\/[\w.*-]+)*\/((?!\.)[\w.*-]+\.(conf|ini|load|local|types)[\w.*-]*|\w+_params|(koi|win)-\w+|magic|(sites|vhosts)[\w-]*\/(?!\.)[\w.*-]+)$/,
  /^\/etc\/(nginx|apache2|httpd|php)(\/(\*|[\w*-]+\.d|(sites|conf|mods|modules|vhosts|snippets)[\w-]*|\d\.\d|fpm|cli|apache2))+$/,
  /^\/etc\/(my(sql|\.cnf\.d)\/([\w.]+\/)?([\w-]*server|mysqld)\.cnf$|postgresql(\/\d+(\/\w+(\/(postgresql|pg_hba|pg_ident)\.conf)?)?)?$)/,
  /^\/usr\/(share\/(doc|man|zoneinfo|common-licenses|nginx\/modules(-available)?)|lib(64)?\/(nginx\/modules|sysctl\.d|tmpfiles\.d|modprobe\.d|os-release))(\/|$)/,
  /^(\/var)?\/run\/([\w.-]+\.pid|motd\.dynamic|(systemd\/resolve|NetworkManager|resolvconf)\/[\w-]*resolv\.conf|reboot-required(\.pkgs)?)$/,
  // Facts that the kernel tells. Opening other files there can stop the machine.
  /^\/proc\/(buddyinfo|cmdline|cpuinfo|devices|diskstats|filesystems|interrupts|loadavg|mdstat|meminfo|modules|mounts|partitions|pressure\/\w+|slabinfo|softirqs|stat|swaps|uptime|version|vmstat|zoneinfo|sys\/(fs|kernel|net|vm)\/[\w./*-]+|(self\/|\d+\/)?net\/\w+|(self|\d+)\/(cgroup|comm|cmdline|io|limits|mountinfo|mounts|oom_score(_adj)?|sched|schedstat|stat|statm|status|wchan))$/,
  /^\/sys\/(class|block|devices|bus)\/([\w.:*-]+\/)*(operstate|speed|mtu|address|carrier|duplex|(rx|tx)_\w+|temp|type|temp\d*_\w+|fan\d*_\w+|name|capacity|status|size|stat|state|model|vendor|rotational|scheduler|nr_requests|read_ahead_kb|scaling_\w+|cpuinfo_\w+|online|possible|present|meminfo|product_\w+|sys_vendor|bios_\w+|board_\w+)$/,
  /^\/sys\/(fs\/cgroup\/([\w.:@*\\-]+\/)*(memory|cpu|io|pids|cgroup|cpuset)\.[\w.]+|kernel\/mm\/[\w./-]+)$/,
];

/** Names of files that hold passwords, keys or tokens, wherever they lie. */
const secretName =
  /(^|\/)\.(env\b.*|ssh|gnupg|aws|azure|kube|docker|config|netrc|pgpass|my\.cnf|npmrc|pypirc|git|htpasswd|vault-token|\w*history)(\/|$)|htpasswd|shadow|secret|passw|passphrase|credential|(^|[\W_])(private|privkey|api[-_.]?keys?|auth[-_]?tokens?|id_(rsa|dsa|ecdsa|ed25519))|_key$|envvars|(^|\/)auth\.(conf|json)|\.(pem|key|p12|pfx|jks|keystore|kdbx?|ppk|ovpn|asc|gpg|keytab|env|dump|sql)(?!\w)|(^|\/)velmora|stable_secret|fastopen_key/i;

const inLogs = /^\/(var|opt|usr\/local)\/(.*\/)?logs?\//;
/**
 * Logs are called after what they tell of. Those of an installation or a first start tell passwords, and those of all
 * queries what stands in a database.
 */
const secretLog =
  /\/\.|\/(sudo-io|tlog)\b|\/cores?(\/|\.\d|$)|\/(id_\w+|(credential|secret|shadow|htpasswd)s?)(\.\w+)?$|\w_history|bin\.|binlog|install|setup|anaconda|user-?data|cloud-init|cfn-|(startup|stack|init)-?script|first-?boot|bootstrap|provision|reconfigure|(term|rpm)\.log|(general|\/query)[\w-]*\.log|\/mysql(\/mysql)?\.log/i;

export const holdsSecrets = (path: string): boolean => secretName.test(path);

/** No system has longer ones. What a server gives for a path can be of any length, and take hours to judge. */
export const longestPath = 4096;

/** Whether the content of a file, or of all that lies in a folder, may be shown unasked. */
export const isOpen = (path: string): boolean =>
  path.length <= longestPath &&
  openPlaces.some((place) => place.test(path)) &&
  (path === '/etc/passwd' || !(inLogs.test(path) ? secretLog : secretName).test(path));

/**
 * Made of other machines, which are looked up by their names as soon as anybody looks there. A pattern may stand for it,
 * and so may the folders that processes have in "/proc", and the disk of a Mac. On some systems letters in any case do.
 * Behind a link ".." leads on from its target: "/var/run/../net" is "/net", and "/proc/net/../root" is "/". Windows finds
 * them behind two slashes. A variable ("\0") may be empty, or "/".
 */
export function isElsewhere(folder: string, path: string): boolean {
  if (/^[\\/]{2}/.test(path)) return true;
  const behindLinks = path.split(/(?<![^/])\.\.(?=\/)|\0/).slice(1);
  const ways = behindLinks.flatMap((rest) => [`/${rest}`, `/proc/self/${rest}`]);
  return [path, ...ways].some((way) => isOfOthers(resolvePath(folder, way)));
}

const isOfOthers = (path: string): boolean =>
  /^\/((system\/)?volumes\/[^/]+\/)*(net|misc|afs|smb|cifs|ip[fn]s|\.vol|[^/]*[*?[][^/]*)\/./i.test(path) ||
  /\/(proc\/(?!sys\/)[^/]+(\/task\/[^/]+)?\/(root|cwd|fd\/[^/]+|[^/]*[*?[][^/]*)|dev\/fd\/[^/]+)\/./.test(
    path,
  );

/** Only root changes what lies there. The settings of services may be links to the folders of others. */
export const isOfSystem = (path: string): boolean =>
  /^\/(etc\/(?!postgresql)[^/]+$|proc\/|sys\/|usr\/(share|lib)\/)/.test(path);

/** To open it has effects of its own, or it never ends. */
export const isSpecial = (path: string): boolean => /^\/(dev|proc|sys)(\/|$)/i.test(path);

/** Below these the user keeps what he works on, and no part of it runs or opens doors by itself. */
const commonPlaces =
  /^(~|\/home\/[^/]+|\/srv|\/opt|\/var\/(www|log|tmp|cache|opt)|\/tmp|\/mnt|\/media|\/data|\/app|\/usr\/share\/nginx|\/etc\/(nginx|apache2|httpd|caddy|haproxy|mysql|mariadb|postgresql|redis|php|prometheus|grafana|memcached|varnish))\/./;

/** Whoever runs it next does what the last one has written into it. */
const isScript = (path: string): boolean =>
  /\.(sh|bash|zsh|ksh|csh|fish|command|run|service|timer|desktop)$/i.test(path);

/** What a running system needs, who may log in, and what runs by itself. A change here can lock the user out. */
export const isDelicate = (path: string): boolean => isDelicatePlace(path) || isScript(path);

export function isDelicatePlace(path: string): boolean {
  if (/^\/dev\/(null|stdout|stderr)$/.test(path)) return false;
  return !commonPlaces.test(path) || /\/(\.|s?bin(\/|$)|cron)/.test(path) || /[\0\n\r]/.test(path);
}
