import { passwordWords } from '#modules/velmora-ssh/agent/approval/places.ts';
import { knownTokens } from '#modules/velmora-ssh/known-tokens.ts';

/**
 * Puts a word in place of what looks like a secret, before a model sees it. This is the second wall: the rules of
 * `approval/` keep models away from files that are known to hold some. `found` is told each one.
 */
export function hideSecrets(text: string, found: (secret: string) => void = () => {}): string {
  const plain = inOneForm(text);
  const shown = hide(plain, found);
  if (shown === plain) return text;
  // What holds none stays as it was written.
  const [own, before] = [text, plain].map((each) => each.split('\n'));
  const after = shown.split('\n');
  if (after.length !== own?.length) return shown;
  return after.map((line, at) => (line === before?.[at] ? own[at] : line)).join('\n');
}

/** Chinese keyboards type ":" and "=" in another form, and "ñ" may be two letters. */
const inOneForm = (text: string): string => text.normalize('NFKC');

function hide(text: string, found: (secret: string) => void): string {
  const mark = (kind: string) => (secret: string) => {
    found(secret);
    return markOf(kind);
  };
  /** Behind what stays. */
  const hideAfter = (kind: string) => (_: string, start: string, secret: string) =>
    start + mark(kind)(secret);
  return hideKeys(text, found)
    .replace(knownTokens, mark('token'))
    .replace(passwordHash, mark('password hash'))
    .replace(addressPassword, hideAfter('password'))
    .replace(quotedFile, hideAfter('settings'))
    .replace(addressToken, hideAfter('token'))
    .replace(authorization, hideAfter('token'))
    .replace(variable, hideAfter('value'))
    .replace(namedValue, hideAfter('value'))
    .replace(toldPassword, hideAfter('password'));
}

const markStart = '[hidden by Velmora: ';
const markOf = (kind: string): string => `${markStart}${kind}]`;

/** Written anywhere, the word would take the place of the secret. */
export const holdsHidden = (text: string): boolean => text.includes(markStart);

const passwordHash =
  /\$(?:[1567y]|2[abxy]|gy|apr1|argon2\w*|scrypt)\$[\w./$=,+-]{16,}|grub\.pbkdf2[\w.]{16,}|\{S?SHA\d*\}[\w+/=]{20,}/g;
const addressPassword = /((?:\w:\/\/|\w#)[^\s/:@]{0,100}:)([^\s/@]{1,300})(?=@)/g;
/** Private sources of packages have one in place of a name. */
const addressToken = /(https?:\/\/)(?=[^\s/:@]{0,300}\d)([^\s/:@]{12,300})(?=:?@)/g;
/** Where "docker compose" can't read an ".env", or "pg_lsclusters" its settings, they tell what stands there. */
const quotedFile =
  /(in variable name (?:near )?"|invalid line \d+ in [^\s:]{1,300}: )((?<=: )[^\n]+|(?:[^"\\\n]|\\.)+)/g;
const authorization =
  /\b((?:Bearer|Basic|Authorization:(?: ?\w+)?)\s+)(?:(?<=Authorization: (?:Basic|Bearer) )|(?=\S*\d))([\w.~+/-]{12,}=*)/gi;
/** `DB_PASSWORD=x`, and with a colon in the files of docker compose, but no path and no other variable. */
const variable =
  /\b([A-Z0-9_]*(?:PASSWORD|PASSWD|PASSPHRASE|PASS|_PWD?|SECRET|TOKEN|(?<!GPG)_KEY(?:_BASE)?|APIKEY)(?:=|: |["']: ?))(?!["']?(?:[/$<{%[]|(?:true|false|none|null)\b))("[^"\n]{4,}"|'[^'\n]{4,}'|[^\s"';&|]{4,})/g;
/** Programs set them around names and values, and some logs write them out. */
const colours = String.raw`(?:(?:\x1b|#033|\^\[|\\u001b)\[[\d;]{0,12}m){0,3}`;
/** `password: x1`, `"api-key": "x1"`. Code has these names, too, so the value has to look like none. */
const namedValue = new RegExp(
  String.raw`(?<![\w./-])([\w.-]{0,60}?(?:\b(?:pass|pwd|auth)|_pass|pass(?:word|wd|phrase)|${passwordWords}|secret|token|(?:api|access|account|auth|secret|private|shared|master)[ _-]?key|key-data)\\{0,3}["']?(?:${colours}[ \t]{0,20}(?:=>?|[:：])[ \t]{0,20}${colours}|>)\\{0,3}["']?)(?:(?<=["'])|(?![A-Za-z_][\w.]{0,60}[([]))(?=[^\s"']{0,200}\d)([^\s"'\x60$(){}<>;,[\]&|\\/.*][^\s"'\x60$(){}<>;,[\]&|\\]{5,})`,
  'gi',
);

/** Where settings of services, mounts and networks, jobs and logs tell a secret, which can be any word. */
const secretName = String.raw`[\w-]{0,40}(?i:pass|pwd|_pw|secret|token|key)[\w-]{0,40}`;
const placesOfSecrets = [
  // pass=x, Define: db_password=x, env[DB_PASSWORD] = x, $http_x_api_key != "x", define('DB_PASSWORD', 'x')
  String.raw`(?<![\w/])[\w$.-]{0,40}(?i:pass(?:word|wd)?|pwd|_pw|psk|secrets?|token|_key|\.license)(?:["'\])]{0,3}=|["'\]][ \t]{0,9}=>?[ \t]{0,9}|["'],[ \t]{0,9}|[ \t]{1,9}(?:!?=>?|!?~\*?)[ \t]{1,9}(?=["']))(?!["']?(?:/|\[hidden|[\w$]{1,40}[.([)]|(?i:true|false|null|none)\b))`,
  String.raw`\b(?:wpa-(?:psk|password)|secure_link_secret|bindpw|snmp-server community|rocommunity|pre-shared-key|wireless-key|crypto pw)[ \t]+`,
  String.raw`\b(?:SetEnv|Define|(?:fastcgi|uwsgi)_param|proxy_set_header|add_header|RequestHeader \w{3,12}|set \$)[ \t]*${secretName}[ \t]+(?:["']?(?:Bearer|Basic) )?`,
  String.raw`(?:^|[:\t|-])[ \t]{0,40}[A-Za-z]{3,40}(?:Secret|Passphrase|Password)[ \t]+`,
  String.raw`\bsecure_link_md5[ \t]+["'][^"'\n[]{0,200} `,
  String.raw`_password_maps = (?:static:|inline:[^}=\n]{1,200}=[ \t]*)`,
  String.raw`[?&](?:auth(?:\[\w{0,9}\])?|pass(?:word)?|pwd|[\w-]{0,20}(?:token|secret|key))=`,
  // A program with an option of one letter, or with the name of the user in front
  String.raw`\b(?:mysql|mariadb|sshpass|7za?|7zr|rar|zip|ncftp|mongo|(?:docker|podman) login|openssl enc|ss-?(?:server|local)|ldap|(?:redis|valkey)-cli|ipmitool|mosquitto_|sqlcmd)[\w-]{0,10}(?: [^\n|;]{0,200}?)? -h?[apPwk](?!assword| ?\d{1,5}\s) ?`,
  String.raw`(?:[ ,\t]user(?:name)?=|\bwsrep_sst_auth[ \t]*=[ \t]*|\bstats auth |[\s"']--?[\w.-]{0,30}auth[= ]|\b(?:curl|ttyd|transmission-remote|smbclient|net|lftp|sqlplus|expdp|impdp)(?: [^\n|;]{0,200}?)? (?:-\w{0,6}[uUcn][ =]?|--(?:proxy-)?user[ =])?)["']?[^\s:"'%,/=-][^\s:"'%,/]{0,60}[:%,/](?!/)`,
  String.raw`\b(?:htpasswd -\w{0,4}b\w{0,4} \S{1,200} \S{1,60}|rabbitmqctl (?:add_user|change_password) \S{1,60}|mysqladmin [^\n|;]{0,200}? password|reset-admin-password) `,
  String.raw`[\s"']--?[\w.-]{0,60}(?i:pass|password|passwd|passphrase|secret|token|(?:api|auth|access|secret|master)[_-]?key)[=\s]`,
  String.raw`\b(?i:identified (?:with \S{1,60} )?by|password)[ (]{1,3}(?=['"])`,
  // "The password is x1"
  String.raw`\b(?i:password)(?:[^\n:]{0,60}? (?:is|to))?(?: ?:)? (?=\S*\d)(?=\S*[A-Za-z])`,
  // "A temporary password is provided for this session: x1", or on the next line, behind the name of the service
  String.raw`\b(?i:password) [^\n:]{1,80}:\s{1,4}(?:(?<=\n)[^\n|]{0,80}(?:\]:|\|)\s{1,4}){0,2}(?=\S*(?:\d|[a-z][A-Z]))(?=\S*[A-Za-z])`,
  String.raw`\b(?:(?:RootPass|Unseal Key(?: \d)?|random(?:ly generated)? password): |(?:password|secret|key) \d (?=\S*\d))`,
  String.raw`\b(?:hooks\.slack\.com/services|discord\.com/api/webhooks|office\.com/webhook(?:b2)?|afraid\.org/(?:u|dynamic/update\.php))[/?]`,
  String.raw`\becho (?:-n )?(?=["']?[^\s"'|]{4,100}["']? ?\| ?(?:sudo -\w{0,3}S|(?:sudo )?(?:chpasswd|passwd|cryptsetup))\b)`,
  // PHP's complaint about a database that it can't reach, and how programs in Go name one.
  String.raw`(?:->__construct|[cC]onnect\w{0,20})\('[^'\n]{0,100}', '[^'\n]{0,60}', `,
  String.raw`\b[\w-]{1,32}:(?=[^\s:@"']{4,100}@(?:tcp\(|unix\(|/))`,
  // The audit log has whole command lines and all that was typed in hexadecimal digits.
  String.raw`\b(?:proctitle|cmd|data)=(?=[\dA-F]{8})`,
];
const toldPassword = new RegExp(
  String.raw`((?:${placesOfSecrets.join('|')})\\{0,3}["']?)(?!\[hidden |[$%<{])([^\s"',;]{4,})`,
  'gm',
);

/** Behind a name like "password" these stand for a value that lies elsewhere, or for none. */
const noValue = `(?i:(?!${String.raw`[^\n]{0,200}(?:\|\||\?\?| or |["'],)[ \t]*["'][^"'\s]`})(?:${[
  // $DB_PASSWORD, "<your password>", {{ vault }}, %(password)s, ****, [, (
  String.raw`["'\x60]?(?:\$(?!\{\w+:?-\w)|<[^>\n]+>|\{\{|%(?:[({]|\w\b)|\*\*)`,
  String.raw`""(?!")|''(?!')|[*{(\[]`,
  // null, 12, "string", "trust, md5", "/run/secrets/db", "scram-sha-256"
  String.raw`["'\x60]?(?:(?:true|false|null|none|undefined|yes|no|on|off|string|str|int|\d)(?![\w-]|\s{0,9}=\s{0,9}(?:Field\((?:default=)?)?["'](?!["']))|\w+:\s|\/[\w.-]+\/|scram-)`,
  // read(x), settings.password
  String.raw`["'\x60]?(?:await |new |async |typeof )?(?:[\w$]+(?:\??\.|::|->))*[\w$]+[(\[](?=$|[^\n]{0,200}[()[\]{},])`,
  String.raw`["'\x60]?(?:config|context|ctx|env|options|opts|os|params|process|props|req|request|self|settings|this)(?![\w-])`,
].join('|')}))`;

/**
 * What people call a secret, in any project and language, up to the end of the name. Behind many words V8 forgets "(?i:".
 */
const secretNames = String.raw`(?i:(?=[abcdehijklmprstw]|[^\x00-\x7f])(?:${[
  `(?<!no|by)(?<!com)pass(?:w(?:or)?[dt]|phrase|code|(?!(?<=(?:gi|xy|pc)_pass)[ \t]+[^=:s]))|${passwordWords}`,
  String.raw`(?<![a-z({])(?<!\$(?=pwd:))(?:db|bind|root|admin)?pwd?|psk|secret(?:key)?|(?<!load)credential|masterauth|authtok|(?:snmp_|^)community|(?<=[^p])assword|(?:erlang.)cookie|mnemonic`,
  String.raw`(?:api|auth|access(?!key)|admin|bot|internal|encryption|signing|shared|luks|master|hmac|jwt|aes)[._-]?(?:[kK][eE][yY]|[tT]oken)|(?:(?<=^)|(?<=\w_))token`,
].join('|')})s?(?:\d{1,4}|_\w{1,9}|value|prod|dev|test)?)`;

/**
 * For `look.pl`, which shows settings and a project's text only where no secret stands: a program like "rev" would turn it
 * round before it could be hidden here. So it is stricter. Nearly all have one shape: a name that tells, and behind it any
 * value that stands there itself.
 */
export const secretText = [
  // db_pass = x, "password": "x", secret = []byte("x"), a list's "password", "x", and at the end of a line: requirepass x
  String.raw`${secretNames}(?:["'\])]{0,3}\s{0,60}(?:(?:[:?]|\|\|)?[=!]{1,3}>?|:\*{0,2}(?: ?[|>]-?$)?|value:|(?:\|\||\?\?|string =|\{ get;[\w; ]{0,20}\} =|\{)(?=\s{0,9}["']))\s{0,60}|["'],\s{0,60}|[ \t]{1,60}["']?(?=\S{3,99}[ \t\r]{0,60}$))(?:(?:\[\]byte|String::from|Buffer\.from|SecretStr)?\(\s{0,60}(?=["'\x60]))?(?!${noValue})\S{3}`,
  // variable "db_password" { default = "x" }, and what is sent when somebody asks for it
  String.raw`(?:${secretNames}|variable "token)\W{1,9}(?:\w{1,20} {1,20}= [^\n]{1,200}\n\s{0,20}){0,4}(?:default|send)\W{1,9}(?!${noValue})[^\s"']{4}`,
  // login('x'), $redis->auth('x'), username_pw_set("bob", "x")
  String.raw`(?i:(?:login|_pw|password|apikey|_bind|(?<![a-z])auth)(?!ent|or)\w{0,20}\((?:[^()\n]{0,99},)?\s{0,9}["'](?![./]|${noValue})[^"'\s]{4,99}["']\s{0,9}[,)])`,
  // Sequelize('shop', 'bob', 'x'), connect(url, "bob", "x"), auth=("bob", "x")
  String.raw`(?i:(?:sequelize|ftp[\w.]{0,9}|redis|begin|imap_open|mysqli?(?:_connect)?|pdo|(?:ldap|simple)_bind\w{0,9}|connect\w{0,20}|credentials?|pool|auth\w{0,20}) ?=? ?\([^()\n]{0,200}["'][^"'\n]{1,200}["'],(?:\s{0,9}\d+,)*\s{0,9}["'][^"'\s]{4})`,
  // auth: "bob:x"
  String.raw`(?i:auth["']?\s{0,9}[=:]\s{0,9}|user=)["']?[\w.-]{1,30}:[^\s/'"]{4}|auth["']?:\s{0,9}["'](?=\w*[A-Z])(?=\w*\d)[\w+/]{8}`,
  String.raw`\b(?:chpasswd|rootpw)\b|--password-stdin|<auth-user-pass>|\.token\s{0,9}=\s{0,9}["'][^"']`,
  // --token x, and in a list "-a", "x"
  String.raw`[\s"']--?[\w-]{0,20}(?:pass|secret|token|auth)\w*["',=\s]{1,9}(?:- )?(?!-|${noValue})[^\s"',;]{4}|(?:redis|valkey)-cli[^\n|;]{0,200}-a["', ]{1,4}\w`,
  // Any code has a "key": only long values count.
  String.raw`(?i:(?:(?<!gpg_)key(?:_base)?|private|token|salt)s?(?:["'\])]{0,3}\s{0,60}(?:=>?|:)\s{0,60}|["'],\s{0,60})(?!${noValue})["']?(?:base64:)?[\w+/=-]{16})`,
  // A long word with digits among its letters, but no number of a version, an image or a key that anybody may see
  String.raw`(?<!I[dD]": )(?<!hash": )["'](?!/|GPG_|\w*SHA)(?=(?:[^\d"']*\d){4})(?=[^"']*[A-Za-z])[\w+/=]{24,}["']`,
  // Kubernetes keeps any value in one, under any name.
  String.raw`\bkind["']?:\s{0,9}["']?Secret\b`,
  String.raw`://(?!git@)[^/\s]*@|PRIVATE KEY|[ \t](?=(?:[A-Za-z]*\d){4})(?=\w*[a-z])(?=\w*[A-Z])\w{32,99}$|Static key|(?:^|,)environment="|(?i:authorization[:,\s"']{1,4}(?:basic|token) \w{6}|bearer (?=\S*\d)[\w.~+/-]{12})`,
  // The others take too long for a whole project.
  String.raw`\b(?=\w)(?:${placesOfSecrets.filter((place) => place.startsWith('\\b')).join('|')})["']?(?!${noValue})[^\s"',;]{4}`,
  passwordHash.source,
  knownTokens.source,
].join('|');

const tellsSecret = new RegExp(secretText, 'm');
export const holdsSecret = (text: string): boolean => tellsSecret.test(inOneForm(text));

const keyStart = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----|Private-Lines: \d+/;
const keyEnd = /-----END [A-Z0-9 ]*PRIVATE KEY(?: BLOCK)?-----/;
const publicBlock = /-----BEGIN (?![A-Z0-9 ]*PRIVATE KEY)/;
const keyHeader = /^(?:Proc-Type|DEK-Info|Comment|Version|Hash): /;
/** As keys are written: `tail` and `sed` show lines from their middle. */
const keyLine =
  /^\s*(?:\d+\s+)?(?=[\w+/=]*[a-z])(?=[\w+/=]*[A-Z])(?=[\w+/=]*\d)(?=[\w+/=]*[\w+=]{24})[\w+/=]{60,}\s*$/;

/** Any part of a private key, whichever of its ends is missing. */
function hideKeys(text: string, found: (secret: string) => void): string {
  const shown: string[] = [];
  const mark = markOf('private key');
  let block: 'private' | 'public' | null = null;
  /** How long the lines are that tell a key by themselves. Those beside them may hold too many slashes to do so. */
  let keyWidth = 0;
  const isBeside = (line: string) => line.length === keyWidth && /^[\s\w+/=]+$/.test(line);
  const hide = (secret: string, before = '', after = '') => {
    found(secret);
    // One word for all of its lines.
    if (!before && shown.at(-1)?.endsWith(mark)) shown.push(shown.pop() + after);
    else shown.push(before + mark + after);
  };

  let before = '';
  for (const line of text.split('\n')) {
    const end = keyEnd.exec(line);
    const start = keyStart.exec(line);
    const behind = end ? line.slice(end.index + end[0].length) : '';
    if (start) {
      hide(line.slice(start.index, line.length - behind.length), line.slice(0, start.index), behind);
      block = end ? null : 'private';
    } else if (end) {
      // Its last line may be short.
      while (block !== 'private' && isLastOfKey(shown.at(-1) ?? '', shown.at(-2))) found(shown.pop() ?? '');
      hide(line.slice(0, line.length - behind.length), '', behind);
      block = null;
    } else if (block === 'private' && isOfKey(line, before)) {
      hide(line);
    } else if (block !== 'public' && (keyLine.test(line) || isBeside(line))) {
      keyWidth = line.length;
      while (isBeside(shown.at(-1) ?? '')) found(shown.pop() ?? '');
      hide(line);
    } else {
      keyWidth = 0;
      if (publicBlock.test(line)) block = 'public';
      else if (block === 'private' || line.includes('-----END ')) block = null;
      shown.push(line);
    }
    before = line;
  }
  return shown.join('\n');
}

/** Any word may stand there, as a file can be called like the beginning of a key. */
const isLastOfKey = (line: string, before = ''): boolean =>
  /^\s*[\w+/=]+\s*$/.test(line) && /[\w+/=]{16}/.test(`${before}\n${line}`);

const isOfKey = (line: string, before: string): boolean =>
  !line.trim() ||
  keyHeader.test(line) ||
  // From the beginning of each word only: a long one would else take hours.
  /(?<![\w+/=])[\w+/=]{16,}["',\\\s]*$/.test(line) ||
  isLastOfKey(line, before);
