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

/** "Password" in the languages of the world. Perl sees bytes: so no letter beyond ASCII stands in a class. */
export const passwordWords = `密码|密碼|口令|パスワード|비밀번호|(?:П|п)ароль|contrase(?:ñ|n)a|mot[ _-]de[ _-]passe|kennwort|passwort|senha|has(?:ł|l)o|wachtwoord`;

/** Names of files that hold passwords, keys or tokens, wherever they lie. */
const secretName = new RegExp(
  String.raw`(^|\/)\.(env\b.*|ssh|gnupg|aws|azure|kube|docker|config|netrc|pgpass|my\.cnf|npmrc|pypirc|git|htpasswd|vault-token|\w*history)(\/|$)|htpasswd|shadow|secret|passw|askpass|${passwordWords}|passphrase|credential|(^|[\W_])(private|privkey|api[-_.]?keys?|auth[-_]?tokens?|id_(rsa|dsa|ecdsa|ed25519))|_key$|envvars|(^|\/)auth\.(conf|json)|\.(pem|key|p12|pfx|jks|keystore|kdbx?|ppk|ovpn|asc|gpg|keytab|env|dump|sql)(?!\w)|(^|\/)velmora|stable_secret|fastopen_key`,
  'i',
);

/**
 * Logs are called after what they tell of. Those of an installation or a first start tell passwords, and those of all
 * queries what stands in a database.
 */
const secretLog =
  /\/\.(?!pm2\/logs\/)|\/(sudo-io|tlog|audit)\b|\/cores?(\/|\.\d|$)|\/(id_\w+|(credential|secret|shadow|(ht)?passw(or)?d)s?)(\.\w+)?$|\w_history|bin\.|binlog|install|setup|anaconda|user-?data|cloud-init|cfn-|(startup|stack|init)-?script|first-?boot|bootstrap|provision|reconfigure|(term|rpm)\.log|(general|\/query)[\w-]*\.log|\/mysql(\/mysql)?\.log/i;

export const holdsSecrets = (path: string): boolean => secretName.test(path);

const logs = [
  // Old ones have a number behind their name, and whatever ends in another way is no log but some program's data.
  /\/var\/log\/(.*\/)?([^/.]+|[^/]*(log|out|err|info|warn|json)|log\.[\w-]+)[\d.-]*(gz|xz|bz2|zst|old)?/,
  /\/(opt|srv|usr\/local|var\/www|root|home\/[^/]+)\/([\w.-]+\/){1,6}([\w-]*-)?logs?\/([\w.-]+\/)?[\w.-]+\.(log|out|err)[\d.-]*(gz)?/,
];
const settings =
  /\/etc\/(ssh\/sshd_config(\.d\/[^/]+)?|sudoers(\.d\/[^/]+)?|netplan\/[^/]+\.yaml|postgresql\/\d+\/\w+\/\w+\.conf|letsencrypt\/(live|archive)\/[^/]+\/(cert|chain|fullchain)\d*\.pem)|(\/home\/[^/]+|\/root)\/\.(ssh\/(authorized_keys|[\w-]+\.pub)|(bash|zsh)rc|(bash_)?profile|bash_aliases|vimrc|tmux\.conf)/;
/** Below these people keep projects, too. All else there is the system's. */
export const projectsInUsr = 'usr/(src/(?!linux)|share/nginx/|local/(?!s?bin/|lib|share/|include/|man/))';
/** A project's code and settings, but no data: lists of people would be some. */
const projectText =
  /(?!\/(etc|proc|sys|dev|run|s?bin|lib\w*|usr\/(?!local\/|src\/|share\/nginx\/)[^/]+)\/)(\/[^./][^/]*)+\/((?!.*(user|account|login|member|customer|contact)[^/]*\.(ya?ml|ini|toml|conf|cfg|properties)$)[^/]+\.(cs|s?css|go|html?|ini|java|[cm]?[jt]sx?|kt|lock|lua|php|pl|properties|py|rb|rs|sh|svelte|tf|toml|twig|vue|ya?ml|conf|cfg)|[\w.-]*(package|composer|config|manifest|settings)[\w.-]*\.json|[A-Z]\w+file|README(\.\w+)?|requirements[\w-]*\.txt|\.(htaccess|user\.ini|nvmrc))/;

/** For `look.pl`, which looks at the files themselves: those that anybody who looks after a server reads every day. */
export const openFiles = `^(?!.*(?i:${secretLog.source}))(${logs.map(({ source }) => source).join('|')})$`;
/** Open, too, unless a secret stands there. */
export const openTexts = `^(${settings.source}|(?!.*(?i:${secretName.source}))${projectText.source})$`;
/** For git, which may repeat what it can't make sense of. */
export const secretNames = `(?i:${secretName.source})`;

/** No system has longer ones. What a server gives for a path can be of any length, and take hours to judge. */
export const longestPath = 4096;

/**
 * Made of other machines, which are looked up by their names as soon as anybody looks there. A pattern may stand for it,
 * and so may the folders that processes have in "/proc", and the disk of a Mac. On some systems letters in any case do.
 * Behind a link ".." leads on from its target: "/var/run/../net" is "/net", and "/proc/net/../root" is "/". Windows finds
 * them behind two slashes.
 */
export function isElsewhere(folder: string, path: string): boolean {
  if (/^[\\/]{2}/.test(path)) return true;
  const behindLinks = path.split(/(?<![^/])\.\.(?=\/)/).slice(1);
  const ways = behindLinks.flatMap((rest) => [`/${rest}`, `/proc/self/${rest}`]);
  return [path, ...ways].some((way) => isOfOthers(resolvePath(folder, way)));
}

const isOfOthers = (path: string): boolean =>
  /^\/((system\/)?volumes\/[^/]+\/)*(net|misc|afs|smb|cifs|ip[fn]s|\.vol|[^/]*[*?[][^/]*)\/./i.test(path) ||
  /\/(proc\/(?!sys\/)[^/]+(\/task\/[^/]+)?\/(root|cwd|fd\/[^/]+|[^/]*[*?[][^/]*)|dev\/fd\/[^/]+)\/./.test(
    path,
  );

/** To open it has effects of its own, or it never ends. */
export const isSpecial = (path: string): boolean => /^\/(dev|proc|sys)(\/|$)/i.test(path);

/** Below these the user keeps projects and data, and no part of that runs or opens doors by itself. */
const commonPlaces =
  /^(~|\/root|\/home\/[^/]+|\/srv|\/opt|\/var\/(www|log|tmp|cache|opt)|\/tmp|\/mnt|\/media|\/data|\/app|\/usr\/share\/nginx|\/etc\/(nginx|apache2|httpd|caddy|haproxy|mysql|mariadb|postgresql|redis|php|prometheus|grafana|memcached|varnish))\/./;

/** Whoever runs such a file next does what the assistant has written into it. */
const isScript = (path: string): boolean =>
  /\.(sh|bash|zsh|ksh|csh|fish|command|run|service|timer|desktop)$/i.test(path);

/** What a running system needs, who may log in, and what runs by itself. A change here can lock the user out. */
export const isDelicate = (path: string): boolean => isDelicatePlace(path) || isScript(path);

export function isDelicatePlace(path: string): boolean {
  if (/^\/dev\/(null|stdout|stderr)$/.test(path)) return false;
  return !commonPlaces.test(path) || /\/(\.|s?bin(\/|$)|cron)/.test(path) || /[\0\n\r]/.test(path);
}
