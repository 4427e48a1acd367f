import { readCommandLine, type SimpleCommand } from './command-line.ts';
import { holdsSecrets, isDelicate, isDelicatePlace, resolvePath } from './places.ts';
import { type Risk, risk } from './risk.ts';

/** What starts the program behind it, with its own options. */
const starter =
  /^(sudo|env|command|nohup|time|timeout|nice|ionice)( (-u \w+|-[nciv]( ?\d+)?|-\w+|\d+[smh]?))* /;

/** They may be changed on the server after a look at them. */
const runsFiles =
  /^([^\s=]*\/[^\s=]*|((ba|da|k|z)?sh|python[\d.]*|perl|ruby|node|php|java) [^\s-]\S*|make|pytest|jest|(npm|yarn|pnpm|cargo|composer|bundle|poetry) (ci|install|run|test|build|check)|docker[ -]compose (up|build|pull|start|restart|ps|logs)|git (add|commit|pull|fetch|status|log|diff|show|clone|merge|tag)) /;

/** They work on what they are given. */
const takesFiles =
  /^(\[|test|true|cd|echo|printf|sleep|cat|head|tail|ls|ll|stat|file|du|df|diff|cmp|wc|cut|tr|column|z?[ef]?grep|readlink|realpath|which|type|md5sum|sha\d+sum|id|groups|uname|whoami|lastlog|lastb?|who|ps|top|free|uptime|vmstat|iostat|lsblk|findmnt|lscpu|sysctl|ss|pg_lsclusters|mkdir|touch|cp|mv|ln|tee|chmod|chown|gzip|gunzip) |^sed (-[nEri]+ )*s(?<by>[|,#/])(?!\S*\k<by>\S*\k<by>\S*\k<by>)\S*\k<by>\S*\k<by>[gI]*( [^-]\S*)* $|^tar -?[xctzvjJf]+ [^-]\S*( [^-]\S*| -C \S+)* $/;

/**
 * What a second model may decide about, with the verbs of those that know worse ones. Whatever has a language of its own,
 * calls others or isn't here is the user's to decide.
 */
const common = [
  takesFiles,
  /^((nginx|httpd|php-fpm[\d.]*) -\w+|pip3? (install|list|show)(?!.* (-|\S*[./]))|certbot renew) /,
  /^(systemctl|service|rc-service) (\S+ )?(status|show|cat|is-\w+|list-\w+|daemon-reload|start|restart|reload|enable)\b|^(journalctl|supervisorctl status|rpm -q\w*) /,
  /^apt(-get)? (-[yq]+ )*(update|upgrade|install|list|show)( -[yq]+| [a-z][\w.+-]*[\w+])* $/,
  /^(docker|podman) (ps|info|inspect|events|top|logs|images|volume ls|network (ls|inspect)|pull|start|stop|restart) |^kubectl (get|describe|logs|top) /,
];

/** Anybody reads what lies there. */
const isPublished = /\/(www|html|htdocs)(\/|$)/;

/** What can't be undone, locks out, or names other programs, servers or files by an option. */
const grave = [
  /^(git|nginx|certbot|docker[ -]compose|pip3?|npm|yarn|pnpm) (?!commit ).*((?<!=)=(?!=)|·|\s-[cigV]\s)/,
  // Others are the user's: programs take them cut short, too.
  /^(?!\S*\/).*\s--(?!(all|amend|cached|cert-name|dry-run|ff-only|follow|format|lines|no-\w+|now|oneline|porcelain|quiet|rebase|short|since|stat|state|staged|tail|timestamps|type|unit|until|version)[\s=])\w/,
  /(^|[\s.(=])(del|delete\w*|remove\w*|purge|prune|clean|clear|reset(?![\w-])|kill|rm|shutdown|reboot|poweroff|halt)\b|\w_proxy\b/i,
  /^(systemctl|service|rc-service) .*(ssh|dropbear|network|ifup|dhc|wpa|resolv|firewall|ufw|tables|vpn|wireguard|wg-|tailscale|cloudflared|systemd|dbus|login|getty|mount|target|slice|[*?[])/i,
  /^(chmod|chown|gzip) .*-\w*[Rr]\b|^sysctl .*=|^ln (?!.*-\w*s )|^cp (.* )?-?-\w*l|^(cp|mv|cat|tee|ln) .*\/dev\/|^ss .*-\w*K|^(\[|test|printf) .*-v/,
];

/** What the user has to allow, or a reviewer where its mistake could be borne. */
export function judgeUnclear(source: string, touched = ''): Risk {
  const line = readCommandLine(source);
  // Somebody else would read what is written there, or has written what the program does. No look could follow "sudo -i".
  if (!line || line.some(isGrave) || / for others |^acts /.test(touched)) return risk('grave');
  // A link may lead there. Other programs choose files by themselves.
  const path = touched.replace(/^\w+ (?=\/)/, '');
  const isGiven = line.some(
    (command) => command.writes.length || (command.joint !== '|' && takesFiles.test(textOf(command))),
  );
  if (path.startsWith('/') && isGiven && (holdsSecrets(path) || isDelicate(path))) return risk('grave');
  return risk('unclear', {
    addresses: line.flatMap(({ words }) => addressesIn(words.map(({ text }) => text))),
    startsPrograms: line.some((command) => runsFiles.test(textOf(command))),
  });
}

/** Blanks within a word must not pass for its end. */
const textOf = ({ words }: SimpleCommand): string =>
  `${words.map(({ text }) => text.replace(/\s/g, '·')).join(' ')} `.replace(starter, '').replace(starter, '');

function isGrave(command: SimpleCommand): boolean {
  const { words, writes, reads } = command;
  const text = textOf(command).replace(/^(\/usr(\/local)?)?\/s?bin\//, '');
  const isKnown = runsFiles.test(text) || common.some((each) => each.test(text));
  // "true >data.db" empties it.
  const isEmptied = writes.length > 0 && words.length < 2;
  if (!isKnown || isEmptied || words[0]?.isQuoted || grave.some((each) => each.test(text))) return true;
  // What these name last, or at all, is another file then.
  const isWritten = /^(cp|mv|ln|tee|sed|tar) /.test(text);
  const isItself = /^(mv|chmod|chown|tar) /.test(text);
  return [...words, ...reads, ...writes].some((word) => {
    const places = word.text
      .replace(/\w+:\/\/\S*|(?<=\s|^)-\w*/g, '')
      .match(/(?<![\w/.\\{])[~/.\w][^\s'"=:,;|<>()]*/g);
    return places?.some((place) => {
      const path = resolvePath('~', place);
      const isChanged =
        isWritten || writes.includes(word)
          ? isDelicate(path) || isPublished.test(path)
          : isDelicatePlace(isItself ? path : `${path}/x`);
      return isChanged || /(^|\/)\.\.(\/|$)/.test(place) || (word.isPattern && word.isQuoted);
    });
  });
}

const ownAddress = /^(https?:\/\/)?(localhost|127\.0\.0\.1)([:/][\w/.-]*)?$/;

const addressesIn = (texts: string[]): string[] =>
  texts.filter((text) => /:\/\/|@|^[\w-]+(\.[\w-]+)+[:/]/.test(text) && !ownAddress.test(text));
