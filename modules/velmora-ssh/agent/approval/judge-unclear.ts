import { readCommandLine, type SimpleCommand } from './command-line.ts';
import { holdsSecrets, isDelicate, isDelicatePlace, isElsewhere, resolvePath } from './places.ts';
import { type Risk, risk } from './risk.ts';

/** What starts the program behind it, with its own options. */
const starter =
  /^(sudo|env|command|nohup|time|timeout|nice|ionice)( (-u \w+|-[nciv]( ?\d+)?|-\w+|\d+[smh]?))* /;

/** They may be changed on the server after a look at them. */
const runsFiles =
  /^([^\s=]*\/[^\s=]*|((ba|da|k|z)?sh|python[\d.]*|perl|ruby|node|php|java) [^\s-]\S*|make|npm|npx|yarn|pnpm|mvn|gradle|cargo|go|composer|rake|bundle|poetry|pytest|jest|git|docker[ -]compose) /;

/** About any other program the user decides himself. */
const common =
  /^(\[|test|true|false|cd|echo|printf|sleep|wait|cat|head|tail|less|more|ls|ll|stat|file|du|df|diff|cmp|wc|cut|tr|sort|uniq|column|paste|strings|jq|z?[ef]?grep|awk|sed|readlink|realpath|which|type|md5sum|sha\d+sum|date|id|groups|hostname|uname|whoami|lastlog|lastb?|who|ps|top|free|uptime|vmstat|iostat|lsblk|findmnt|lscpu|dmesg|dmidecode|sysctl|fuser|ss|journalctl|systemctl|service|rc-service|supervisorctl|pg_lsclusters|psql|mysql|redis-cli|nginx|apachectl|httpd|php-fpm[\d.]*|sshd|certbot|mkdir|touch|cp|mv|ln|tee|chmod|chown|gzip|gunzip|xz|tar|unzip|apt|apt-get|apt-cache|dpkg|dnf|yum|rpm|apk|pip3?|snap|docker|podman|kubectl|helm|curl|wget) /;

/** What can't be undone, locks out, or does something else than it seems. Many a tool calls it like this. */
const grave = [
  /(^|[\s.(_=])(del|delete\w*|destroy\w*|drop\w*|purge|wipe\w*|erase|uninstall|forget|prune|terminate\S*|reset(?![\w-])|revoke|kill|(auto)?remove\w*|unlink\w*|rm|down|push|upload|clean|clear|restore|drain|truncate|flush\w+|shutdown|reboot|poweroff|halt|exec|eval)\b|\s--(del(ete\S*)?|remove-\S+|purge|prune|vacuum-\S+|privileged)\b|\s-XDELETE\b|\bupdate_\S+_set_|\sconfig\s/i,
  // Within the text of awk or a database another program
  /\bsystem_*\(|\bgetline\b|\|&?_*"|_program_|\\!|\w_proxy\b/,
  /^(systemctl|service|rc-service) .*(suspend|hibernate|slice|isolate|rescue|emergency|default|ssh|dropbear|network|dhc|wpa|resolv|firewall|ufw|tables|vpn|wireguard|wg-|tailscale|cloudflared|systemd|dbus|login|getty|mount|target|[*?[])/,
  /^(chmod|chown) .*-\w*R|^sysctl .*=|^ln (?!.*-\w*s )|^cp (.* )?-?-\w*l|^(cp|mv|cat|tee|ln) .*\/dev\/|^(docker|podman|kubectl) .*\brun\b|^dpkg .*-\w*[rP]\b|^rpm .*-\w*e|^ss .*-\w*K|^git (.* )?(gc|checkout (.* )?(--|\.)|branch .*-D) /,
];

/** What the user has to allow, or a reviewer where its mistake could be borne. */
export function judgeUnclear(source: string, touched = ''): Risk {
  // A link leads there, or a name that only the running shell knows.
  const path = touched.replace(/^\w+ (?=\/)/, '');
  const isHidden = path.startsWith('/') && !source.includes(path.replace(/.*\//s, ''));
  const line = readCommandLine(source);
  if (!line || (isHidden && (holdsSecrets(path) || isDelicate(path))) || line.some(isGrave))
    return risk('grave');
  return risk('unclear', {
    addresses: line.flatMap(({ words }) => addressesIn(words.map(({ text }) => text))),
    startsPrograms: line.some((command) => runsFiles.test(textOf(command))),
  });
}

/** Blanks within a word must not pass for its end. */
const textOf = ({ words }: SimpleCommand): string =>
  `${words.map(({ text }) => text.replace(/\s/g, '_')).join(' ')} `.replace(starter, '').replace(starter, '');

function isGrave(command: SimpleCommand): boolean {
  const { words, writes, reads } = command;
  const text = textOf(command).replace(/^(\/usr(\/local)?)?\/s?bin\//, '');
  const isKnown = common.test(text) || runsFiles.test(text);
  // "true >data.db" empties it.
  const isEmptied = writes.length > 0 && words.length < 2;
  if (!isKnown || isEmptied || words[0]?.isQuoted || grave.some((each) => each.test(text))) return true;
  // What these name last, or at all, is another file then.
  const isWritten = /^(cp|mv|ln|tee|sed|tar|unzip|curl|wget|sort) /.test(text);
  return [...words.slice(1), ...reads, ...writes].some((word) => {
    const places = word.text
      .replace(/\w+:\/\/\S*|(?<=\s|^)-\w*/g, '')
      .match(/(?<![\w/.\\{])[~/.\w][^\s'"=:,;|<>()]*/g);
    return places?.some((place) => {
      const path = resolvePath('~', place);
      const isChanged = isWritten || writes.includes(word) ? isDelicate(path) : isDelicatePlace(`${path}/x`);
      return (
        isChanged ||
        /(^|\/)\.\.(\/|$)/.test(place) ||
        (word.isPattern && word.isQuoted) ||
        isElsewhere('~', place) ||
        isElsewhere('/', place)
      );
    });
  });
}

/** For them any word may be another machine: "backup", and "3627734734" for an address. */
const callers = /^(curl|wget)$/;
const ownAddress = /^(https?:\/\/)?(localhost|127\.0\.0\.1)([:/][\w/.-]*)?$/;

function addressesIn(texts: string[]): string[] {
  const at = texts.findIndex((text) => callers.test(text));
  const named = at < 0 ? [] : texts.slice(at + 1).filter((text) => !/^([-+/]|[A-Z]+$|\d{1,6}$)/.test(text));
  const host = texts.filter((text) => /^(-h|--host)|host(addr)?=/.test(text));
  return [...named, ...host, ...texts.filter((text) => /:\/\/|@/.test(text))].filter(
    (text) => !ownAddress.test(text),
  );
}
