import { posix } from 'node:path';

/** Where a path leads from a folder. The home directory is "~", as its real name isn't known here. */
export function resolvePath(folder: string, path: string): string {
  const start = path.startsWith('~') || path.startsWith('/') ? path : `${folder}/${path}`;
  const isHome = start.startsWith('~');
  const clean = posix.normalize(isHome ? `/~${start.slice(1)}` : start).replace(/(.)\/$/, '$1');
  // Above the home directory are the homes of others, with all that they hold.
  if (isHome && !/^\/~(\/|$)/.test(clean)) return '/root';
  return isHome ? clean.slice(1) : clean;
}

const secretPlaces = [
  // Credentials of programs and people, wherever they lie.
  /(^|\/)\.(env\b.*|ssh|gnupg|aws|azure|kube|docker|config\/(gcloud|gh|rclone|doctl|hub)|netrc|pgpass|my\.cnf|mylogin\.cnf|npmrc|pypirc|git-credentials|htpasswd|vault-token|terraform\.d|password-store|local\/share\/keyrings|mozilla|s3cfg|boto|subversion)(\/|$)/i,
  /(^|\/)\.\w*(history|hist|hsts)$/i,
  /(^|\/)(id_(rsa|dsa|ecdsa|ed25519)\w*|ssh_host_\w+_key)$/i,
  /\.(pem|key|p12|pfx|jks|keystore|kdbx?|ppk|ovpn|asc|gpg|keytab|tfstate|tfvars|env)(\.\w+)?$/i,
  /(secret|passw|passphrase|credential|private[-_.]?key|api[-_.]?key|token)/i,
  /(^|\/)(wp-config|configuration|config|settings|local_settings|database|secrets|parameters|application(-\w+)?|appsettings(\.\w+)?)\.(php|inc|py|ya?ml|json|properties|rb)(\W.*)?$/i,
  // The system's own.
  /^\/etc\/(g?shadow|sudoers|security|ssl\/private|pki|letsencrypt|krb5|wireguard|openvpn|ipsec|ppp|mysql\/debian\.cnf|NetworkManager|netplan|wpa_supplicant|cups|samba|exim4|postfix\/sasl|rclone|docker|kubernetes)/i,
  /^\/(dev|root|boot|run\/secrets|var\/run\/secrets|var\/lib|var\/backups|var\/spool)(\/|$)/i,
  /^\/proc\/(?!(cpuinfo|meminfo|loadavg|uptime|version|stat|mounts|mdstat|partitions|filesystems|swaps|diskstats|interrupts|net\/\w+|sys\/[\w/]+)$|(self|\d+)\/(status|limits|io|stat|statm|mounts|mountinfo|net\/\w+)$)/i,
];

const plainDevices = /^\/dev\/(null|zero|stdin|stdout|stderr)$/;
/** Holds no passwords any more. */
const userList = '/etc/passwd';

/** Files that are likely to hold passwords, keys or tokens. */
export function holdsSecrets(path: string): boolean {
  return !plainDevices.test(path) && path !== userList && secretPlaces.some((place) => place.test(path));
}

/** Below these the user keeps what he works on, and no part of it runs or opens doors by itself. */
const commonPlaces =
  /^(~|\/home\/[^/]+|\/srv|\/opt|\/var\/(www|log|tmp|cache|opt)|\/tmp|\/mnt|\/media|\/data|\/app|\/usr\/share\/nginx|\/etc\/(nginx|apache2|httpd|caddy|haproxy|mysql|mariadb|postgresql|redis|php|prometheus|grafana|memcached|varnish))\/./;

/** Plain texts and settings. Everything else may hold a program, and so do some of these. */
export function mayHoldProgram(path: string): boolean {
  const isText = /\.(txt|md|rst|log|csv|tsv|json|ya?ml|toml|ini|conf|cfg|cnf|properties|xml|html?|css|svg)$/i;
  return (
    !isText.test(path) ||
    // Their settings can name commands to run.
    /^\/etc\/(apache2|httpd|haproxy|postgresql|redis|php|mysql|mariadb|memcached)\//.test(path) ||
    /(compose|(package|composer|deno)\.json|pyproject|cargo\.toml|(pom|build)\.xml|tox\.ini|setup\.cfg|gradle|supervisor|taskfile|playbook|pipeline|workflow|crontab|hooks?\b|\bci\b)/i.test(
      path,
    )
  );
}

/** Whoever runs it next does what the last one has written into it. */
export const isScript = (path: string): boolean =>
  /\.(sh|bash|zsh|ksh|csh|fish|command|run|service|timer|desktop)$/i.test(path);

/** What a running system needs, who may log in, and what runs by itself. A change here can lock the user out. */
export function isDelicate(path: string): boolean {
  if (plainDevices.test(path)) return false;
  return !commonPlaces.test(path) || /\/(\.|s?bin(\/|$)|cron)/.test(path) || /[\0\n\r]/.test(path);
}
