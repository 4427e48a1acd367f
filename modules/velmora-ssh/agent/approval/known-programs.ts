const systemctlOptions =
  '-alq --value -n:count -t:word --no-pager --all --full --failed --plain --no-legend --quiet --state:word --type:word --lines:count --user';

const kubectlOptions =
  '-A -l:text --selector:text --all-namespaces --sort-by:ranking --field-selector:text --no-headers';

const clientOptions = '= -servername:address -showcerts -connect!';

/**
 * Programs that only look, and all that may stand behind them. Here are those that need a service or more rights than the
 * kernel's proof leaves them, and a few for servers without it. No line may let a program run another one, write, send
 * something away, or go on for ever: check each option against the manual pages of GNU, busybox and BSD.
 *
 * - Give no subcommand an option that it lacks: some parsers take it for the beginning of another one.
 * - To another machine an exact number is a message, and so is how often it is asked.
 * - While a service is down any user can listen at its port: give no program that would send him a saved password.
 * - What a program finds by itself may be anybody's choice: the address at the other end of a connection, or what
 *   lies in the folder that it is in: all of them run in "/".
 *
 *     -abc  -#          options without a value; a number with a hyphen
 *     -n:count          an option with a value, attached or behind it: "-n5", "-n 5", "--lines=5"
 *     --color?word      the value can only be attached
 *     -c!count  -b!     must be there
 *     word  word?  word*  (on,off)    the other arguments in their order, by kind (value-kinds.ts) or literally;
 *                       behind one that is left out nothing else may stand
 *     command           starts what stands behind its own words, which has to be known, too
 *     |                 reads behind a pipe what the command before it has shown; others get no input
 *     @5                asks for the names of addresses that it meets, and their owners hear of it: not too often
 *     @1                calls a service of this machine, as databases shut out whoever does that a hundred times
 *     =                 options are whole words: "-name" is one, not five
 *                       (also where each letter of "-ab" would take a word of its own)
 *     ...  ..           a subcommand follows, with an entry of its own; the options here may stand before and behind
 *                       it, or only before
 *     +opens            reads files of the project and tells only what it is asked for
 *     +secretive        the user is asked if it tells passwords: they are hidden only as they stand
 *     +aided            only where the kernel helps: elsewhere just what stood here before runs unasked
 *
 * Several lines for one program are alternatives. Where the kernel helps, each program may tell its "--version", too.
 */
const services: Record<string, string | string[]> = {
  sudo: ['-n command', '+aided -n -u!(postgres) command', '-l! -n -U:word'],

  // The machine
  uptime: '-ps',
  uname: '-asnrvm',
  'mailq,atq,nvidia-smi,qm list,pct list,docker compose images,docker compose ls,docker compose top,docker compose version':
    '',
  hostname: '-fi',
  hostnamectl: '(status)?',
  timedatectl: ['(status)?', '-p:word --value (show)', '+aided --all (show-timesync)'],
  chronyc: '-nv (tracking,sources,sourcestats)',
  free: '-bkmghtw',
  /** What it can't make sense of it reads once more: an "e" is the variables of programs then. */
  ps: 'letters --sort:order',
  lsblk: '-dfp -o:word',
  /** Providers put passwords for the first start among the other words of the hardware. */
  dmidecode: [
    '-t!(bios,system,baseboard,chassis,processor,memory,cache,slot,0,1,2,3,4,16,17)',
    '-s!(system-manufacturer,system-product-name,system-version,system-serial-number,bios-vendor,bios-version,bios-release-date,baseboard-manufacturer,baseboard-product-name,processor-version)',
  ],
  vcgencmd: '(get_throttled,measure_temp,measure_volts)',
  dmesg: '-TH -l:word --level:word --nopager',

  // Disks
  /** Not "-l": for labels it opens the sources of mounts, and any user may call a mount like a device. */
  mount: '',
  /** To find one by its number, it opens what it is given. */
  findmnt: ['-t:word', '--verify!', '+secretive --verify! --verbose'],
  swapon: '--show!',
  /** Behind some controllers it writes to the disk. */
  smartctl: '-aAHi -l:(selftest,error) disk',
  hdparm: '-I! disk',
  'fdisk,tune2fs': '-l! disk*',
  mdadm: ['--detail! disk disk*', '--examine! disk disk*'],
  blkid: 'disk*',
  'lvs,vgs,pvs': '-a -o:word',
  'zpool status': '-vx device*',
  'zpool list': 'device*',
  'zfs list': '-t:word -o:word -s:word',
  nvme: '(smart-log) disk',

  // People
  getent: '(hosts,ahosts,ahostsv4,ahostsv6) address',
  chage: '-l! word',
  passwd: '-S! word?',
  faillock: '--user:word',

  // Services and logs
  'systemctl status,systemctl is-active,systemctl is-enabled,systemctl is-failed,systemctl list-units,systemctl list-unit-files,systemctl list-timers,systemctl list-dependencies,systemctl get-default,systemctl is-system-running':
    'word*',
  'systemctl cat': '+secretive word*',
  'systemctl show': '+secretive -p:word --property:word word*',
  systemctl: [systemctlOptions, `${systemctlOptions} ...`],
  service: 'initScript (status)',
  journalctl:
    '-# -ekqrx -b?word -n:count -u:text -t:text -p:word -g:text -o:entries -S:text --no-pager --disk-usage --list-boots --reverse --lines:count --unit:text --priority:word --since:text --until:text --grep:text --output:entries --user',
  loginctl: '--no-pager --no-legend (list-sessions,list-users)?',
  'systemd-analyze': '--no-pager (time,blame,critical-chain)? word?',
  coredumpctl: '-r -n:count --no-pager (list)? word*',
  crontab: '+secretive -l! -u:word',
  postconf: '+secretive -n!',
  postqueue: ['-p!', '+aided -j!'],

  // Networks
  ifconfig: '-a',
  arp: '-naev',
  /** Only for this it opens a way to the network. */
  ip: '= -6! (a,addr,address) (show)? (scope)? (global)?',
  wg: '(show)? device? (allowed-ips,endpoints,fwmark,latest-handshakes,listen-port,peers,persistent-keepalive,public-key,transfer)?',
  /** The settings of a connection may hold passwords. */
  'nmcli con,nmcli connection': '--active (show)?',
  'nmcli dev,nmcli device,nmcli general': '(status,show)? device?',
  nmcli: ['', '= -t -f:word -g:word ..'],
  /** "-i" shows the passwords by which routers sign their connections. */
  ss: ['-tulpanesmwx46H filter*', '-tulpanesmwx46H (state) word filter*'],
  netstat: ['-n! -tulpars', '@5 -tulpars'],
  lsof: [
    '-nPt -i?inet -s?(TCP:LISTEN) -p:count (+L1)?',
    '-nPt -i!inet -s?(TCP:LISTEN)',
    '-nPt folder',
    '-nP (+D,+d) folder',
  ],
  fuser: '-vmu folder*',
  'iptables,ip6tables': ['-L! -n! -v -t:word --line-numbers word?', '-S! -t:word word?'],
  nft: '-an (list) (ruleset,tables)',
  ufw: '(status) (verbose,numbered)?',
  'firewall-cmd': ['--list-all! --zone:word', '--state!', '--get-active-zones!'],
  'fail2ban-client': '(status) word?',
  exportfs: '-v',
  showmount: '@1 -e! (localhost,127.0.0.1)?',
  smbstatus: '-bpS --shares',
  supervisorctl: '+aided (status) word*',
  ping: '-c!coarse -46nq -W:coarse -w:coarse address',
  traceroute: '-n address',
  resolvectl: ['(status,statistics)?', '(query) address'],
  dig: ['query* address query*', '-x!address query*'],
  'host,nslookup': 'address',
  nc: ['@1 -z! -vn -w:coarse (localhost,127.0.0.1) count', '-z! -46vnu -w:coarse address service'],
  curl: [
    '@1 -sSkfiI46 -H:address -m:count -w:written -o:(/dev/null) --max-time:count --connect-timeout:count health*',
    // Who follows could be sent to a page of this machine that does something.
    '-sSkfI46 -m:coarse -w:written -o:(/dev/null) --max-time:coarse --connect-timeout:coarse front',
    '+aided -sSLfI46 -m:coarse -w:written -o:(/dev/null) --max-time:coarse --connect-timeout:coarse front',
  ],

  // Certificates
  'openssl x509':
    '= | -noout! -dates -enddate -startdate -subject -issuer -text -serial -fingerprint -sha256 -checkend:count -ext:(subjectAltName)',
  /** This machine first: as an address it would need the user's word. */
  'openssl s_client': [`@1 ${clientOptions}ownPort`, `${clientOptions}address`],
  openssl: '= ...',
  certbot: '(certificates)',

  // Packages
  'apt list,apt show,apt policy,apt-cache policy,apt-cache show,apt-mark showhold,apt-mark showmanual':
    '--installed --upgradable word*',
  'apt,apt-cache,apt-mark,pip,pip3,zpool,zfs,qm,pct': '...',
  rpm: ['-q! -a! --last word*', '-q! -il package*'],
  'pip list,pip3 list,pip show,pip3 show,yum list,dnf list,yum info,dnf info,yum repolist,dnf repolist,yum check-update,dnf check-update':
    'word*',
  'yum history,dnf history': '(list)?',
  'yum,dnf': '-q ...',
  'apt-get': ['-s! (upgrade,dist-upgrade,autoremove)', '+aided --dry-run! (upgrade,dist-upgrade,autoremove)'],

  // Containers
  'docker ps,docker images,docker version,docker info,docker port,docker network ls,docker volume ls,docker system df,docker container ls,docker image ls,docker node ls,docker service ls':
    '-aqv --all --quiet --format:listed -f:listed --filter:listed item*',
  'docker logs,docker container logs': '-t -n:count --tail:count --since:text --timestamps item',
  'docker stats': '--no-stream! --format:listed item*',
  'docker top,docker diff,ethtool': 'item',
  /** Not as root: in its folders others may have put programs. */
  'docker exec': [
    '+secretive -i -u:(www-data,postgres,mysql,redis,nginx) item command',
    '+aided -u!(www-data) --output:(json) item (php) (occ) (status,check,app:list)',
  ],
  'docker network inspect': '-f:text --format:text item*',
  'docker inspect': ['-f!state item*', '--format!state item*', '+secretive item*'],
  'docker compose': '-f:place ..',
  'docker compose ps': '-aq --all --quiet --services --format:listed item*',
  'docker compose logs': '-t -n:count --tail:count --since:text --timestamps --no-color item*',
  'docker container,docker image,docker network,docker volume,docker system,docker node,docker service,docker,podman,crictl':
    '...',
  'podman ps,podman images,crictl ps,crictl pods,crictl images': '-a',
  'kubectl get': [
    `${kubectlOptions} -o:(wide,name) --output:(wide,name) resource resource*`,
    `${kubectlOptions} -o:form --output:form described word*`,
  ],
  'kubectl describe': ['described word*', '+secretive -l:text running word*'],
  'kubectl rollout': '--timeout:word (status,history) resource',
  'kubectl logs':
    '-p -c:word -l:text --tail:count --since:word --timestamps --previous --all-containers --prefix resource?',
  'kubectl top': '-A --all-namespaces --containers --sort-by:(cpu,memory) (node,nodes,pod,pods) word*',
  /** Google's looks for "-s", the name of a server, in each "-ab" that it doesn't know: also in "-lsomewhere". */
  kubectl: '= -n:word --namespace:word ...',

  'pm2 list,pm2 ls,pm2 status': '+aided',
  'pm2 logs': '+aided +secretive --nostream! --lines:count --err --out --raw --timestamp item?',
  'pm2 describe,pm2 show': '+secretive item',
  pm2: '...',

  // Databases
  /** These get the saved password, so none may choose where to: any user can listen at another port. */
  pg_isready: '-h:(localhost,127.0.0.1) -p:(5432) -U:word -d:word',
  'mysql,mariadb': '+aided -BENst -u:word -e!mysqlState',
  'mysqladmin,mariadb-admin': '+aided -u:word (extended-status,ping,processlist,status,version)',
  psql: ['+aided -AtxXq -U:word -d:word -P:(pager=off) -c!postgresState word?', '+aided -l! -U:word'],
  'redis-cli,valkey-cli': [
    '(ping,PING,dbsize,DBSIZE)',
    '(llen,scard,hlen,zcard,xlen,type,ttl) item',
    '(info,INFO) (memory,clients,keyspace,replication,stats,server,persistence,cpu)?',
    '(config,CONFIG) (get,GET) (maxmemory,maxmemory-policy,maxclients,save,appendonly)',
  ],

  // Projects
  'git status': '+opens -sb --short --branch --porcelain',
  'git log':
    '+opens -# -n:count --oneline --stat --name-only --graph --all --decorate --since:text --until:text --date:(short,iso,relative,local) --format?message --pretty?message',
  'git show,git diff': '+opens --stat! commit?',
  'git branch': '+opens -avr --all --show-current',
  'git remote': '+opens -v',
  'git stash': '+opens (list)',
  'git tag,git ls-files': '+opens',
  'git rev-parse': '+opens --short --abbrev-ref commit',
  /** Old versions lack some parts, such as "worktree": there a project can give that name to a command of its own. */
  git: '-C:name --no-pager ..',
  java: '= -version!',

  // Settings of web servers
  nginx: ['-t! -q', '+secretive -T! -q'],
  'apachectl,apache2ctl': ['+secretive -S!', '-M!', '-t!', '(configtest)'],
  httpd: ['+secretive -S!', '-M!', '-t!'],
  php: '-m!',
  'php-fpm,php-fpm7.4,php-fpm8.1,php-fpm8.2,php-fpm8.3,php-fpm8.4': '+aided = -t!',
  sshd: ['-t!', '-T!'],
};

/** These look by themselves. They stand here for servers whose kernel can't prove it. */
const others: typeof services = {
  timeout: 'seconds command',
  /** With any other word in front it starts what it names, and "-v" is for that. */
  command: '-v!word',
  ls: '-aAdFhilnrRsSt1 place*',
  du: '-achkmsx -d:count --max-depth:count place*',
  df: '-ahikmPT -x:word --output?word disk*',
  top: '-b! -n!coarse -cH -w:count -p:word -u:word -o:column',
  which: 'word*',
  wc: '| -lwc',
  'head,tail': '| -# -n:count',
  grep: '| -EFPchHilnqvw -A:count -B:count -m:count text',
  uniq: '| -cdu',
  'nproc,whoami,pwd,true,id,date': '',
  echo: 'anything*',
};

export const knownPrograms = { ...services, ...others };
export const namesOfServices = new RegExp(
  `^(${Object.keys(services)
    .join(',')
    .replace(/ [^,]*/g, '')
    .replaceAll(',', '|')})$`,
);
