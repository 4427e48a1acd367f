const systemctlOptions =
  '-alqr -n:count -o:entries -t:word --no-pager --all --full --failed --plain --no-legend --quiet --state:word --type:word --lines:count --output:entries --user --value --reverse --recursive';

const dfOptions =
  '-ahHiklmPT -t:word -x:word -B:word --type:word --exclude-type:word --total --output?word --human-readable --inodes --local --print-type --si';

const findmntOptions =
  '-aDlnrsJ -t:word -o:ofMount -T:name --output:ofMount --target:name --types:word --df --real --json --verify';

const clientOptions =
  '= < -servername:address -showcerts -brief -tls1_2 -tls1_3 -starttls:(smtp,imap,pop3,ftp,postgres,mysql)';

/**
 * Programs that only look, and all that may stand behind them. What isn't here is unknown, and asked for. No line
 * may let a program run another one, write, send something away, or go on for ever: check each option against the
 * manual page before you add it.
 *
 *     -abc  -#          options without a value; a number with a hyphen
 *     -n:count          an option with a value, attached or behind it: "-n5", "-n 5", "--lines=5"
 *     --color?word      the value can only be attached
 *     -c!count  -b!     must be there
 *     --watch=false     with just this value, attached
 *     -r/  /            goes through folders, with all that is in them: with this option, or always
 *     word  word?  word*  (on,off)    the other arguments in their order, by kind (value-kinds.ts) or literally;
 *                       behind one that is left out nothing else may stand
 *     |                 may stand behind a pipe, and reads there what the command before it has shown
 *     <                 may stand behind an "echo" that says nothing
 *     @                 asks for the names of addresses that it meets, and their owners hear of it: not too often
 *     =                 options are whole words: "-name" is one, not five
 *                       (also where each letter of "-ab" would take a word of its own)
 *     ...  ..           a subcommand follows, with an entry of its own; the options here may stand before and behind
 *                       it, or only before
 *
 * Several lines for one program are alternatives.
 */
export const knownPrograms: Record<string, string | string[]> = {
  // What lies where
  ls: '-aAcCdfFgGhiklLnoprRsStuUvxXZ1 -I:word --all --almost-all --human-readable --sort:word --time:word --time-style:text --full-time --color?word --group-directories-first --directory --recursive --reverse --size --inode --ignore:text name*',
  stat: '-Lft -c:text --format:text --printf:text --dereference --file-system --terse name*',
  'readlink,realpath': '-fem name*',
  'basename,dirname': 'name*',
  namei: '-lom name*',
  getfacl: '-dpR name*',
  /** Busybox opens whatever it meets. */
  lsattr: '-d opened*',
  /** Each letter of "-Io" takes the next word, and the "o" writes into it. */
  tree: '= -a -d -f -h -p -s -u -D -C -ad -ah -sh -L:count -I:text -P:text --du --noreport --dirsfirst name*',
  du: '-abchkmsxS -d:count -t:word --max-depth:count --exclude:text --apparent-size --total --summarize --human-readable --all --one-file-system --threshold:word --time name*',
  df: [`${dfOptions} opened*`, `${dfOptions} disk*`],
  /** The command behind "-exec" has to be known, too. In front BSDs take "-fstype x" for "-f stype x": two folders. */
  find: '= -L -name:text -iname:text -path:text -ipath:text -regex:text -iregex:text -type:word -xtype:word -size:word -atime:word -mtime:word -ctime:word -amin:word -mmin:word -cmin:word -newer:name -newermt:day -maxdepth:count -mindepth:count -user:word -group:word -perm:pattern -inum:word -empty -readable -writable -executable -nouser -nogroup -mount -xdev -print -print0 -printf:text -ls -quit -prune -true -not -a -o -or name*',
  file: '-biL --brief --mime --mime-type opened*',
  '[,test': '-fdeLhrwxs name (])?',
  'which,whereis': '-a word*',
  type: '-atp word*',
  'md5sum,sha1sum,sha256sum,sha512sum,cksum': '| opened*',
  wc: '| -lwcmL --lines --words --bytes --chars opened*',

  // What stands in files
  cat: '| -AbensTv file*',
  'tac,rev': '| file*',
  nl: '| -b:word file*',
  head: '| -# -qv -n:count -c:count --lines:count --bytes:count --quiet file*',
  tail: '| -# -qv -n:count -c:count --lines:count --bytes:count --quiet file*',
  'zcat,bzcat,xzcat,zstdcat': '| -f file*',
  'less,more': '| -FNRSX file*',
  /** The names in an archive. */
  tar: '-t! -f!opened -vzjJ',
  'grep,egrep,fgrep':
    '| -# -acEFhHiIlLnoPqsvwx -rR/ -A:count -B:count -C:count -m:count -e:pattern --color?word --include:text --exclude:text --exclude-dir:text --count --ignore-case --invert-match --line-number --only-matching --extended-regexp --text --line-buffered --recursive/ --max-count:count --after-context:count --before-context:count pattern file*',
  /** Some take a pattern that belongs to an option apart. */
  'zgrep,zegrep,zfgrep': '| -# -acEFhHilnovw -A:count -B:count -C:count -m:count pattern file*',
  sort: '| -bfghMnrsuV -k:text -t:text --key:text --reverse --numeric-sort --human-numeric-sort --unique file*',
  uniq: '| -cdiu -f:count -w:count --count',
  cut: '| -s -b:text -c:text -d:text -f:text --delimiter:text --fields:text --complement --output-delimiter:text file*',
  tr: '| -cds text text?',
  column: '| -t -s:text -o:text file*',
  paste: '| -s -d:text file*',
  fold: '| -s -w:count file*',
  diff: '/ -quwby -U:count file file',
  numfmt: '| --to:word --from:word --field:word --suffix:word count*',
  awk: '| -F:text -v:assignment awk file*',
  'gawk,mawk': '| -F:text -v:assignment awk file*',
  sed: '| -nErsuz -e:sed --expression:sed --quiet --silent --regexp-extended sed file*',
  jq: '| -ceMnrs --raw-output --compact-output --slurp jq file*',

  // The machine
  uptime: '-ps --pretty --since',
  uname: '-asnrvmpio --all --kernel-release',
  'arch,whoami,pwd,tty,true,false,users': '',
  nproc: '--all',
  hostname: '-fIisdAy --fqdn --all-ip-addresses --short',
  'hostnamectl,localectl': '--no-pager --static (status)?',
  timedatectl: '-p:word --property:word --value --no-pager (status,show,timesync-status,show-timesync)?',
  lsb_release: '-aidrcs',
  date: '-uR -I?word -d:day -r:name --date:day --utc --iso-8601?word date?',
  hwclock: '-r --show',
  chronyc: '@ -nv (tracking,sources,sourcestats,activity)',
  ntpq: '@ -np',
  ntpstat: '',
  free: '-bkmghtwl --human --total',
  vmstat: ['-aswdDm -S:word', '-awt -S:word few few'],
  iostat: ['-cdhkmtxyz device*', '-cdhkmtxyz device* few few'],
  mpstat: ['-Au -P:word', '-Au -P:word few few'],
  pidstat: ['-dhlrtuw -p:ids', '-dhlrtuw -p:ids few few'],
  sar: ['-AbBdqrSuvwWp -n:word -P:word -f:file -s:time -e:time', '-AbBdqrSuvwWp -n:word -P:word few few'],
  top: '-b! -n!few -cHi1 -o:column -p:ids -u:word -w:count -d:interval',
  iotop: '-b! -n!few -oPakqt -d:interval',
  /**
   * Asked wrongly it reads its arguments anew, and an "e" among them stands for the environment then: also that of a
   * name that it doesn't know, unless it is a word of its own.
   */
  ps: [
    '-AadFfjlyMwLT -o:shown -O:shown -p:ids -q:ids --pid:ids --ppid:ids --sort:order --no-headers --cols:count --width:count --forest letters? ids*',
    '-e! -AFfjlyMwH -o:shown --format:shown --sort:order --no-headers --forest',
    '-e! -FfjlyMwL -o:shown --sort:order --no-headers',
    '-C!word -Ffjlw -o:shown --sort:order --no-headers',
    '= -u!login -f -F -l -o:shown --sort:order --no-headers',
    '= -fu!login -o:shown --sort:order --no-headers',
    '-U!login -Ffjlw -o:shown --sort:order --no-headers',
    '--sort:order --no-headers lettersAndColumns shown',
  ],
  pstree: '-aAcghlnpsStTuUZ word?',
  pgrep: '-acflnoxi -u:word -U:word -P:word --full --list-name --list-full --count pattern?',
  pidof: '-sx word*',
  pmap: '-x ids',
  lslocks: '',
  lsns: '-t:word',
  ipcs: '-aqmslu',
  slabtop: '-o! -s:word',
  ulimit: '-aSHnuvtsfcdlm',
  lsmem: '-a',
  lscpu: '-aeJp --extended',
  lsblk:
    '-abdfiJlmnpPrstT -o:word -e:word --output:word --all --fs --nodeps --json --bytes --noheadings disk*',
  'lsmod,lsscsi': '',
  modinfo: '-F:word word',
  lspci: '-vknmt -s:text',
  acpi: '-abtiV',
  vcgencmd: ['(measure_temp,measure_volts,get_throttled,version)', '(measure_clock,get_mem) word'],
  lsusb: '-tv',
  lshw: '= -short -json -businfo -quiet -class:word -C:word -c:word',
  /** Providers put passwords for the first start among the other words of the hardware. */
  dmidecode: [
    '-q -t!(bios,system,baseboard,chassis,processor,memory,cache,slot,0,1,2,3,4,16,17)',
    '-s!(system-manufacturer,system-product-name,system-version,system-serial-number,bios-vendor,bios-version,bios-release-date,baseboard-manufacturer,baseboard-product-name,processor-version)',
  ],
  sensors: '-ujA',
  'nvidia-smi': '= -L -q -d:word --query-gpu:text --query-compute-apps:text --format:text -i:word',
  'systemd-detect-virt': '-cvq',
  getconf: 'word',
  locale: '-a',
  sysctl: '-an --all setting*',
  dmesg:
    '-THxkurteP -l:word -f:word --level:word --facility:word --ctime --human --nopager --decode --color?word --since:text --until:text',

  // Disks
  /** Not "-l": for labels it opens the sources of mounts, and any user can give his own the name of a device. */
  mount: '-t:word',
  /** To find one by its number, it opens what it is given. */
  findmnt: [`${findmntOptions} opened?`, `${findmntOptions} disk`],
  blkid: '-o:word -s:word disk*',
  swapon: ['-s', '--show?word --bytes --noheadings --raw'],
  /** Behind some controllers it writes to the disk. */
  smartctl:
    '-aHiAcxj -l:(error,selftest) -d:controller --all --health --info --attributes --xall --scan disk?',
  hdparm: '-iI disk',
  fdisk: '-l! disk*',
  mdadm: ['--detail! --scan disk*', '-D! -s disk*', '--examine! disk*', '-E! disk*'],
  'lvs,vgs,pvs': '-av -o:word --all --units:word --noheadings word*',
  'lvdisplay,vgdisplay,pvdisplay': '-cm disk*',
  'zpool status': '-vx device*',
  'zpool list,zpool get': '-Hpv -o:word device*',
  'zpool iostat': ['-v device*', '-v device* few few'],
  'zfs list,zfs get': '-Hpr -o:word -t:word -s:word -S:word -d:count item*',
  'zpool,zfs': '...',
  'btrfs,btrfs filesystem,btrfs device,btrfs subvolume': '...',
  'btrfs filesystem df,btrfs filesystem show,btrfs filesystem usage,btrfs device stats,btrfs subvolume list':
    ['-h opened*', '-h disk*'],
  tune2fs: '-l! disk',
  nvme: '...',
  'nvme list': '',
  'nvme smart-log': 'disk',

  // People
  id: '-ugGnr word?',
  groups: 'word*',
  who: ['-abHmqru', '(am) (i,I)'],
  w: '-hsfi word?',
  /**
   * Not "-d": whoever has tried to log in owns the address, and is asked for its name. By "-i" newer ones ask for the
   * names in the file, which somebody may have made up.
   */
  'last,lastb': [
    '-# -aFiRwx -n:count -s:text -t:text word*',
    '-# -f:file -aFRwx -n:count -s:text -t:text word*',
  ],
  lastlog: '-u:word -t:count -b:count',
  getent: ['(passwd,group,services,protocols) word*', '(hosts,ahosts) address'],
  chage: '-l! word',
  passwd: '-S! word?',
  loginctl:
    '--no-pager --no-legend (list-sessions,list-users,session-status,user-status,show-session,show-user,list-seats)? word*',

  // Services and logs
  'systemctl status,systemctl is-active,systemctl is-enabled,systemctl is-failed,systemctl list-units,systemctl list-unit-files,systemctl list-timers,systemctl list-sockets,systemctl list-jobs,systemctl list-dependencies,systemctl get-default,systemctl is-system-running':
    'word*',
  'systemctl show': ['-p!property word*', '--property!property word*'],
  systemctl: [systemctlOptions, `${systemctlOptions} ...`],
  service: ['initScript (status)', '--status-all!'],
  'rc-service': 'initScript (status)',
  'rc-status': '-as word?',
  /** By itself it takes the settings from a folder called "etc" where there is one, and they name programs to run. */
  supervisorctl: '-c!(/etc/supervisord.conf,/etc/supervisor/supervisord.conf) (status) word*',
  'systemd-analyze': '--no-pager (time,blame,critical-chain)? word*',
  'systemd-cgls': '--no-pager -l word*',
  'systemd-cgtop': '-b! -n!few -cm',
  journalctl:
    '-# -aekqrx -b?word -n?count -u:text -t:text -p:word -g:pattern -o:entries -S:text -U:text --no-pager --no-hostname --no-full --all --quiet --utc --disk-usage --list-boots --reverse --dmesg --boot?word --lines?count --unit:text --identifier:text --priority:word --since:text --until:text --grep:pattern --output:entries --user --user-unit:text match*',
  crontab: '-l! -u:word',
  'atq,mailq': '',
  postqueue: ['-p!', '-j!'],

  // Networks
  'ip addr,ip address,ip a': ['', '(show,list,ls,sh,s) link*'],
  'ip link,ip l': ['', '(show,list,ls,sh) link*'],
  'ip route,ip r,ip ro': ['', '(show,list,ls,sh) link*', '(get) ip'],
  'ip neigh,ip neighbour,ip neighbor,ip n,ip rule,ip netns': ['', '(show,list,ls) link*'],
  ip: '= -4 -6 -s -d -j -p -o -c -br -brief -color -details -stats ..',
  brctl: '(show)',
  bridge: '(link,fdb,vlan) (show)?',
  tc: '= -s (qdisc,class,filter) (show,ls)? link*',
  ifconfig: ['-a', 'link'],
  route: '-n',
  arp: '@ -an',
  ethtool: ['link', '-i! link', '-S! link', '-k! link', '-g! link'],
  nmcli: [
    '-t -f:word (general,g,connection,con,c)? (status,show)?',
    '-t -f:word (device,dev,d) (status,show)? device?',
  ],
  networkctl: '(list,status)? link?',
  resolvectl: '(status,statistics,dns)? link?',
  wg: ['', '(show) device?'],
  /** "-i" shows the passwords by which routers sign their connections. */
  ss: '-tulpanesmoxw46H --tcp --udp --listening --processes --numeric --summary --all filter*',
  netstat: ['-n! -tulparsieWx46', '@ -tulparsieWx46'],
  /** Behind a file it takes "-n" for another one. */
  lsof: [
    '-n! -Pt -i?inet -p:word -u:word -c:word -s?word inet?',
    '-t! -P -i?inet inet?',
    '-s!(TCP:LISTEN) -P -i?inet inet?',
    '-nPt held held*',
    '@ -P -i!used',
    '@ -P -p!ids',
  ],
  fuser: '-vm open*',
  'iptables,ip6tables': [
    '-L! -n! -vx -t:word --line-numbers chain?',
    '@ -L! -vx -t:word --line-numbers chain?',
    '-S! -t:word chain?',
  ],
  'iptables-save,ip6tables-save': '-t:word',
  nft: '-an (list) word*',
  ufw: ['(status) (verbose,numbered)?', '(show) (listening,added,raw)', '(app) (list)'],
  'firewall-cmd':
    '--state --list-all --list-all-zones --list-ports --list-services --list-rich-rules --get-active-zones --get-default-zone --zone:word --permanent',
  ipset: '(list) word?',
  'getenforce,sestatus,aa-status': '',
  'fail2ban-client': '(status) word?',
  ping: '-c!coarse -46nq -W:coarse -w:coarse address',
  'traceroute,tracepath': '-46n -m:coarse address',
  mtr: '-r! -c!coarse -nwb address',
  dig: ['-t:record query* address query*', '-x!address query*'],
  host: '-t:record address',
  nslookup: 'address',
  nc: ['-z! -vnu -w:coarse (localhost,127.0.0.1) port', '-z! -vnu -w:coarse address service'],
  curl: [
    // Who follows could be sent to a page of this machine that does something.
    '-I! -sSkfv -m:coarse -w:written -o:(/dev/null) --max-time:coarse --connect-timeout:coarse site*',
    '-o!(/dev/null) -sSkf -m:coarse -w:written --max-time:coarse --connect-timeout:coarse front',
    '-I -sSkfvi -m:coarse -w:written -o:(/dev/null) --max-time:coarse --connect-timeout:coarse --head health*',
    '-s46 -m:coarse --max-time:coarse ownAddress',
  ],

  // Certificates
  'openssl x509':
    '= | -noout! -in:certificate -dates -enddate -startdate -subject -issuer -text -serial -fingerprint -sha256 -checkend:count -ext:(subjectAltName)',
  /** This machine first: as an address it would need the user's word. */
  'openssl s_client': [`${clientOptions} -connect!ownPort`, `${clientOptions} -connect!address`],
  'openssl version': '= -a -v',
  openssl: '= ...',
  certbot: '(certificates)',

  // Packages
  dpkg: [
    '-l! word*',
    '-L! word*',
    '-s! word*',
    '-S! name*',
    '--print-architecture!',
    '--get-selections! word*',
  ],
  'dpkg-query': ['-W! -f:text --showformat:text word*', '-l! word*', '-s! word*', '-L! word*', '-S! name*'],
  'apt list,apt show,apt policy,apt search,apt-cache policy,apt-cache show,apt-cache search,apt-cache madison,apt-cache depends,apt-cache rdepends,apt-mark showhold,apt-mark showmanual,apt-mark showauto':
    '-a --installed --upgradable --upgradeable --all-versions --names-only word*',
  'apt,apt-cache,apt-mark': '...',
  rpm: [
    '-q! -a! -il --last --qf:tags --queryformat:tags word*',
    '-q! -f! -il --qf:tags --queryformat:tags installed*',
    '-q! -ilRcd --last --changelog --qf:tags --queryformat:tags package*',
  ],
  'yum list,dnf list,yum info,dnf info,yum repolist,dnf repolist,yum check-update,dnf check-update':
    '--upgrades --updates word*',
  'yum history,dnf history': ['', '(list,info) word?'],
  'yum,dnf': '-q --quiet --installed ...',
  'apk info,apk list,apk version': '-aveIL --installed --upgradable word*',
  apk: '...',
  'apt-get': '-s! (upgrade,dist-upgrade,autoremove)',
  pacman: '-Q! -eiloqu name*',
  'snap list,snap services,flatpak list': 'word*',
  'snap,flatpak': '...',
  'pip list,pip3 list': '--format:(columns,freeze,json)',
  /** For some of them any option is short for one that writes: "--local" for "--local-log". */
  'pip show,pip3 show': 'word*',
  'pip,pip3': '...',
  npm: '(ls,list) -g! --depth:(0,1) word*',

  // Containers
  'docker ps,docker images,docker version,docker info,docker port,docker diff,docker container ls,docker container list,docker image ls,docker network ls,docker network inspect,docker volume ls,docker system df,docker node ls,docker service ls,docker service ps,docker stack ls,docker stack ps,docker stack services':
    '-aqlv -n:count -f:listed --all --quiet --no-trunc --format:listed --filter:text item*',
  'docker logs,docker container logs,docker service logs':
    '-t -n:count --tail:count --since:text --until:text --timestamps item',
  'docker stats': '--no-stream! -a --all --format:listed word*',
  'docker top,docker container top': 'item',
  'docker inspect,docker container inspect': ['-f!state word*', '--format!state word*'],
  'docker compose ps,docker compose ls,docker compose images,docker compose top,docker compose version':
    '-aq --all --quiet --services word*',
  'docker compose logs': '-t -n:count --tail:count --since:text --until:text --timestamps --no-color word*',
  'docker compose,docker container,docker image,docker network,docker volume,docker system,docker node,docker service,docker stack,docker':
    '...',
  'crictl ps,crictl pods,crictl images': '-a',
  'crictl logs': '--tail:count word',
  crictl: '...',
  'kubectl get': [
    '-A -o:columns -l:text --output:columns --selector:text --all-namespaces --sort-by:ranking --field-selector:text --show-labels --no-headers resource resource*',
    '--raw!(/healthz,/livez,/readyz,/version)',
  ],
  'kubectl describe': '-A described word*',
  'kubectl logs':
    '-p -c:word -l:text --selector:text --tail:count --since:word --since-time:text --timestamps --previous --container:word --all-containers --prefix resource?',
  'kubectl top':
    '-A -l:text --all-namespaces --containers --sort-by:(cpu,memory) --no-headers (node,nodes,no,pod,pods,po) word*',
  'kubectl version,kubectl api-resources': '--client --short',
  /** Behind an option that they don't have, some versions take "s" for the name of a server. */
  'kubectl cluster-info,kubectl api-versions': '',
  'kubectl config': '(current-context,get-contexts,get-clusters)',
  /** Its "history" and that of helm repeat commands and complaints with passwords in them. */
  'kubectl rollout': [
    '(status) --watch=false! --timeout:word resource resource?',
    '(status) --timeout!(1s,2s,5s,10s,15s,20s,30s) resource resource?',
  ],
  'kubectl events': '-A --all-namespaces --types:(Warning,Normal) --for:resource',
  'kubectl auth': '(can-i) word word',
  /** Google's looks for "-s", the name of a server, in each "-ab" that it doesn't know: also in "-lsomewhere". */
  kubectl: '= -n:word --namespace:word --context:word --request-timeout:word ...',
  'helm list,helm ls,helm version': '-aAq --all --all-namespaces --short word?',
  helm: '-n:word --namespace:word ...',

  // Databases
  pg_lsclusters: '',
  /**
   * These get the saved password, so none may choose where to: any user can listen at another port. In a database
   * of his own he could have his functions run in place of those that a look asks for.
   */
  pg_isready: '-q -h:(localhost,127.0.0.1) -p:(5432)',
  psql: ['-XAtxqw -U:word -c!postgresQuery', '-l! -XAtw -U:word'],
  'mysql,mariadb': '-NstE -u:word -e!mysqlQuery',
  'mysqladmin,mariadb-admin': '-u:word (ping,status,version,extended-status)',
  'redis-cli,valkey-cli': [
    '(slowlog,SLOWLOG) (len,LEN)',
    '-n:count (ping,PING,info,INFO,dbsize,DBSIZE,lastsave,LASTSAVE,role,ROLE) word?',
    '(memory,MEMORY) (stats,STATS,doctor,DOCTOR)',
    '(cluster,CLUSTER) (info,INFO,nodes,NODES)',
    '(client,CLIENT) (list,LIST)',
    '(config,CONFIG) (get,GET) (maxmemory,maxmemory-policy,maxclients,save,appendonly,dir,port,bind,databases,timeout)',
  ],
  rabbitmqctl: ['(status,cluster_status,list_vhosts)', '(list_queues,list_connections,list_channels) word*'],

  // Projects
  'git status': '-sb --short --branch --porcelain',
  'git log':
    '-# -n:count --oneline --stat --name-only --name-status --graph --all --decorate --since:text --until:text --author:text --date:(short,iso,relative,local) --format?message --pretty?message name*',
  'git show': [
    '--stat! --oneline --format?message --pretty?message commit?',
    '--name-only! --oneline --format?message --pretty?message commit?',
  ],
  /** With two names behind it, outside of a project, it compares files. */
  'git diff': ['--stat! commit?', '--name-only! commit?'],
  'git branch': '-avr --all --show-current',
  'git rev-parse': '--short --abbrev-ref --show-toplevel commit?',
  'git describe': '--tags --always',
  'git tag': '',
  /** Old versions lack some parts, such as "worktree": there a project can give that name to a command of its own. */
  git: '-C:name --no-pager ..',

  // Settings of web servers
  nginx: ['-t! -q', '-T!'],
  'apachectl,apache2ctl': ['-t! -D:(DUMP_VHOSTS,DUMP_MODULES)', '-S!', '-M!', '(configtest)'],
  'httpd,apache2': ['-t! -D:(DUMP_VHOSTS,DUMP_MODULES)', '-S!', '-M!'],
  php: '-m!',
  sshd: ['-t!', '-T!'],

  // Words, and waiting for a moment
  echo: 'anything*',
  printf: 'plain anything*',
  seq: 'few few? few?',
  sleep: 'moment',
};

/** Other names of programs above. */
export const sameAs = new Map(
  Object.entries({
    podman: 'docker',
  }),
);

/** The one way to ask each for its version. Other servers that are called "httpd" start with "-v". */
const versionOptions = new Map(
  Object.entries({
    '--version':
      'python python3 pip pip3 ruby perl bash git node npm java javac php composer psql postgres mysql mysqld mariadb redis-server redis-cli docker docker-compose podman curl wget gcc g++ make cmake rustc cargo dotnet ansible certbot systemctl rsync jq tar gzip vim mongod mongosh containerd runc kubelet apt dpkg rpm zsh grep sed awk gawk terraform ldd sudo smartctl sqlite3',
    '-v': 'perl node npm php nginx apache2 redis-server docker ruby caddy gcc docker-compose',
    '-V': 'python python3 nginx httpd apache2 ssh mysql psql tmux postgres memcached',
    '-version': 'java javac',
    version: 'go docker kubectl helm terraform podman',
  }),
);

export const asksForVersion = (program: string, option: string): boolean =>
  versionOptions.get(option)?.split(' ').includes(program) ?? false;
