import { isQuestionTo } from './database-questions.ts';
import { holdsSecrets, isElsewhere, openFiles, projectsInUsr } from './places.ts';

/** In front of a word in whose place the shell puts the names of files. */
export const patternMark = '\x02';

/** Fixed addresses carry nothing away. These tell of the way out, and how others see the machine. */
const anchors =
  '8\\.8\\.(8\\.8|4\\.4)|1\\.(1\\.1|0\\.0)\\.1|9\\.9\\.9\\.9|149\\.112\\.112\\.112|208\\.67\\.22(2\\.222|0\\.220)|162\\.159\\.200\\.1(23)?|(google|cloudflare|github|icanhazip|ubuntu|example)\\.com|(debian|wikipedia)\\.org|pi\\.hole|example\\.(org|net)|time\\.(google|cloudflare|apple|windows)\\.com|(ntp|archive|security|ports)\\.ubuntu\\.com|(deb|ftp|security)\\.debian\\.org|((gmail-smtp-in|aspmx)\\.l\\.google|smtp\\.(gmail|office365))\\.com|ifconfig\\.(me|co|io)|(api\\.|api64\\.)?ipify\\.org|ipinfo\\.io/ip|checkip\\.amazonaws\\.com';

/** In awk's language. Outside of its braces ">" compares; within them it would write. */
const field = '\\$(\\d|NF|\\(NF ?- ?\\d\\))\\d*';
const condition = `((${field}|NR|NF) ?([<>!=]=|[<>]) ?(\\d+|"[\\w.-]*")|(${field} ?!?~ ?|!)?/([\\w ^$.:|()*+?-]|\\\\[/.bdsw])+/)`;
const print = `\\{ ?printf?\\b([ ,]*((${field}|NR|NF|[a-z](?!\\w))(/(1024|NR|[a-z](?!\\w)))*|"([^"\\\\]|\\\\[nt])*"))* ?\\}`;

const kinds: Record<string, Pick<RegExp, 'test'>> = {
  mysqlQuestion: { test: (text) => isQuestionTo('mysql', text) },
  postgresQuestion: { test: (text) => isQuestionTo('psql', text) },
  /** Only for programs to which no argument makes a difference. */
  anything: /^/,
  text: /^/,
  name: /^[^-\n]/,
  /** Of a file or folder that isn't opened. Named in full, as programs start in another one. The names of sessions open them. */
  place: {
    test: (path) =>
      /^(?!.*\/sessions?(\/|$))[~/][\w~./+:@,*?-]*$/.test(path) &&
      !['~', '/'].some((folder) => isElsewhere(folder, path)),
  },
  /** Its text is shown. Where that may be secret is looked at on the server: `is_open` in `outside.ts`. */
  file: {
    test: (path) =>
      new RegExp(openFiles).test(path) ||
      (/^\/(etc\/[\w*]|proc\/(?!\d|self|thread)|(var\/)?run\/|sys\/class\/|usr\/)[\w/.@*-]*$/.test(path) &&
        !/\.\.|\/\.?\//.test(path) &&
        !new RegExp(`^/${projectsInUsr}`).test(path) &&
        !holdsSecrets(path.replace(/^\/etc\/passwd$/, ''))),
  },
  /** "$9 >= 500 {print $2, $5}", "{s += $5} END {print s}", and for "sed" lines: "5,9p". Whatever else they can do. */
  columns: new RegExp(
    `^(${condition}( ?(&&|\\|\\|) ?${condition})* ?)?(\\{ ?[a-z] ?\\+= ?${field} ?\\} ?END ?)?(${print})?$`,
  ),
  lines: /^(\d+|\/[\w ^.{}:=-]+\/)(, ?(\d+|\$|\/[\w ^.{}:=-]+\/))?p$/,
  certificate: /^(?!.*\.\.)\/etc\/(ssl|letsencrypt|nginx|pki)\/[\w./-]+\.(pem|crt|cer)$/,
  kernelSetting: { test: (text) => /^(vm|net|fs|kernel)(\.\w+)+$/.test(text) && !holdsSecrets(text) },
  /** Not of a device, which could have effects. */
  disked: /^\/((?!dev|proc|sys)[\w./-]+)?$/,
  word: /^(?!.*\/\/)[+%]?[\w*?[\].,:@%+\\-]*$/,
  /** A file that ends like this is opened, and so is what stands in it. */
  package: /^(?!.*\.rpm$)\w[\w.:~+-]*$/,
  /** Of a container, a volume, a set of data: "shop/web:2". By ".." docker asks its service for something else. */
  item: /^(?!.*\.\.)\w[\w.,:@-]*(\/[\w.:@-]+)*$/,
  count: /^[+-]?\d{1,9}([.,]\d+)?[kKmMG]?$/,
  /** What ends soon. */
  coarse: /^([1-5]|10)$/,
  seconds: /^\d\d?s?$/,
  ownPort: /^(localhost|127\.0\.0\.1):\d+$/,
  /** Opening any other device can have effects. */
  disk: /^(?!.*\.\.)\/dev\/(([shv]|xv)d|nvme|mmcblk|md|dm-|sr|mapper\/|disk\/by-|[\w-]*vg[\w-]*\/|shm$)[\w.*:/-]*$/,
  /** Other forms show the environments of programs that have crashed. */
  entries: /^(cat|with-unit|short[a-z-]*)$/,
  inet: /^[46]?(tcp|udp)?(:[\w,-]+)?$/i,
  /** Any other word behind "dst" would be looked up as a name, which neighbours may hear. */
  filter:
    /^\s*((dst|src|dport|sport|and|or|not|eq|ne|[=()!<>]+|:\w+|\d+(\.\d+){3}(\/\d\d?)?(:\w+)?)(\s+|$))+$/,
  /** For "curl -w", which can also read a file and write one. For "json" it opens "ldaprc" in the folder that it is in. */
  written: /^(?!@)([^%]|%\{(?!json)\w+\})*$/,
  /** Pages by which a service of this server tells how it is, its front page, and where people log in. */
  health:
    /^(https?:\/\/)?(localhost|127\.0\.0\.1)(:\d+)?(\/((api\/)?(_?health(z|check|y)?|livez?|readyz?|ping|status(\.php)?|up|version)|((accounts?|admin|auth|users?)\/)?(log|sign)[-_]?in|(nginx|stub|basic|server|fpm)[_-]status|actuator\/health|_cluster\/health|_cat\/(health|nodes|indices|shards|allocation)|-\/(healthy|ready)|metrics)?\/?(\?(v|pretty|format=json))?)?$/,
  /**
   * For lists of docker, or a filter of them: "json", "raw" and fields like ".ListContainer" show labels of containers
   * and options of volumes, too, which hold passwords.
   */
  listed:
    /^(?=.*(\{\{|\w=))([^{}]|\{\{ ?\.((Client|Server)\.)?(ID|Names?|Image|Command|Created(At|Since)?|RunningFor|Ports|Stat(e|us)|Size|Networks|Mounts|Repository|Tag|Digest|Driver|Scope|Mountpoint|Type|TotalCount|Active|Reclaimable|Replicas|Mode|Node|Hostname|Service|Project|Health|ExitCode|Availability|ManagerStatus|(Desired|Current)State|Error|(Server)?Version|Containers(Running|Paused|Stopped)|Images|NCPU|MemTotal|OperatingSystem|KernelVersion|Architecture|DockerRootDir|(Logging|Cgroup)Driver|Container|CPUPerc|Mem(Usage|Perc)|NetIO|BlockIO|PIDs) ?\}\})*$/,
  /** "json" alone would show all. */
  state:
    /^(?=.*\{\{)([^{}]|\{\{ ?(json )?\.(State|Name|Id|Created|RestartCount|Platform|Driver|SizeRw|NetworkSettings|Mounts|LogPath|Config\.(Image|ExposedPorts)|HostConfig\.(RestartPolicy|Memory|NanoCpus|PortBindings|NetworkMode|LogConfig\.Type))[\w.]* ?\}\}|\{\{range (\$\w+, ?\$\w+ ?:= ?)?\.(NetworkSettings\.(Networks|Ports)|Mounts)\}\}|\{\{(\.(IPAddress|Source|Destination|Type|Gateway)|end|println|"\\n"|\$\w+|\(index \$\w+ 0\)\.HostPort)\}\})*$/,
  /** OpenShift has a column with the passwords of its "oauthclients". */
  resource: /^(?!.*(secret|token|oauth))[a-z][\w.,-]*(\/[\w.-]+)?$/i,
  /** Other parts of it have programs check signatures, or take up any amount of memory. */
  message: /^([^%]|%([%hHtTpPsfbBdDn]|[ac][neEdDrtiIs]|C(\(\w+\)|red|green|blue|reset)))*$/,
  /** The number of a file's old content would show that. */
  commit: /^(HEAD|main|master)([~^]\d*)*$/,
  /** What ps can't make sense of it reads once more, as letters without a hyphen: "e" is the environment then. */
  letters: /^[auxwf]+$/,
  column: /^[+-]?(%CPU|%MEM|RES|VIRT|TIME\+?|PID)$/,
  order:
    /^([+-]?(%cpu|%mem|pcpu|pmem|rss|vsz|vsize|size|time|etimes?|start_time|pid|ppid|user|comm|cmd|args|nlwp|cputime|ni|stat|state|s|tty|lstart|psr|pri|group|command|wchan)(:\d+)?(,|$))+$/,
  anchor: new RegExp(`^(https?://)?(${anchors}|localhost|127\\.0\\.0\\.1)/?$`),
  /** What stands beside the name that is looked up. Any other server could be told something by the names. */
  query: new RegExp(
    `^((?i:A|AAAA|CNAME|MX|NS|SOA|TXT)|\\+((no)?(short|all|answer|authority|comments|stats|cmd|trace)|(time|tries)=[1-3])|@(${anchors}|localhost|127\\.0\\.[01]\\.\\d{1,3}))$`,
  ),
};

export const isKind = (name: string): boolean =>
  name === 'command' || Object.hasOwn(kinds, name) || /^\(.+\)$/.test(name);

/** Whether a word is of this kind, as far as that can be told from the word alone. */
export function fits(kind: string, text: string, isOperand = false): boolean {
  if (text.startsWith(patternMark)) {
    // Logs lie beside others that tell secrets, but for the older ones of the same name.
    const path = text.slice(1).replace(/(?<=\.log)[.-]?\*(\.gz)?$/, '');
    const isOpen = kind === 'place' || (kind === 'file' && /^\/(etc|sys)\/|^[\w/.-]+$/.test(path));
    return isOpen && kinds[kind]?.test(path) === true;
  }
  // Behind "--" some take it for an option all the same.
  if (isOperand && text.startsWith('-') && !/^(anything|text)$/.test(kind)) return false;
  if (kind.startsWith('(')) return kind.slice(1, -1).split(',').includes(text);
  return kinds[kind]?.test(text) === true;
}
