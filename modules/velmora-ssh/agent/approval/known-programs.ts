const systemctlOptions =
  '-alq --value -n:count -t:word --no-pager --all --full --failed --plain --no-legend --quiet --state:word --type:word --lines:count --user';

/**
 * Commands that only look, with all that may stand behind them. Here are those that need a service or more rights than the
 * kernel's proof leaves them. They run in "/", and only where root alone can have changed the program: `outside.ts`. No
 * line may let a program run another one, write, send something away, or go on for ever: check each option against the
 * manual pages of GNU, busybox and BSD.
 *
 * - Give no subcommand an option that it lacks: some parsers take it for the beginning of another one.
 * - To no other machine but those few that anybody asks how the way there is: any address could carry something away.
 * - While a service is down any user can listen at its port: give no program that would send him a saved password.
 *
 *     -abc  -#          options without a value; a number with a hyphen
 *     -n:count          an option with a value, attached or behind it: "-n5", "-n 5", "--lines=5"
 *     --color?word      the value can only be attached
 *     -c!count  -b!     must be there
 *     word  word?  word*  (on,off)    the other arguments in their order, by kind (value-kinds.ts) or literally;
 *                       behind one that is left out nothing else may stand
 *     command           starts what stands behind its own words, which has to be known, too
 *     |                 reads behind a pipe what the command before it has shown; others get no input
 *     =                 options are whole words: "-name" is one, not five
 *                       (also where each letter of "-ab" would take a word of its own)
 *     ...               a subcommand follows, with an entry of its own; the options here may stand before and behind it
 *     +opens            reads files of the project and tells only what it is asked for
 *     +project          tells of the containers that were started in the folder it is in
 *     +secretive        the user is asked if it tells passwords: they are hidden only as they stand
 *
 * Several lines for one program are alternatives. Each may tell its "--version", too.
 */
const services: Record<string, string | string[]> = {
  sudo: ['-n command', '-n -u!(postgres) command', '-l! -n -U:word'],

  // The machine
  'uptime,hostname': '-fipsI',
  uname: '-asnrvm',
  'mailq,atq,nvidia-smi,docker compose ls,docker compose version': '',
  hostnamectl: '(status)?',
  timedatectl: ['(status)?', '-p:word --value (show)'],
  free: '-bkmghtw',
  /** What it can't make sense of it reads once more: an "e" is the variables of programs then. */
  ps: ['letters --sort:order', '+secretive -efAL -p:count -o:order --sort:order --no-headers'],
  lsblk: '-dfp -o:word',
  dmesg: '-TH -l:word --level:word --nopager',
  /** Not "-l": for labels it opens the sources of mounts, and any user may call a mount like a device. */
  mount: '',
  swapon: '--show!',
  /** Behind some controllers it writes to the disk. */
  smartctl: '-aAHi -l:(selftest,error) disk',

  // Services and logs
  'systemctl status,systemctl is-active,systemctl is-enabled,systemctl is-failed,systemctl list-units,systemctl list-unit-files,systemctl list-timers,systemctl list-dependencies,systemctl get-default,systemctl is-system-running':
    'word*',
  'systemctl cat': '+secretive word*',
  'systemctl show': '+secretive -p:word --property:word word*',
  systemctl: [systemctlOptions, `${systemctlOptions} ...`],
  journalctl:
    '-# -ekqrx -b?word -n:count -u:text -t:text -p:word -g:text -o:entries -S:text --no-pager --disk-usage --list-boots --reverse --lines:count --unit:text --priority:word --since:text --until:text --grep:text --output:entries --user',
  crontab: '+secretive -l! -u:word',
  postconf: '+secretive -n!',

  // Networks
  /** By the name of a device it may load a part of the kernel. */
  ip: '= -4 -6 -br -brief -s (a,addr,address,r,route,l,link,n,neigh,neighbor,rule) (show)? (scope,dev,eth0,eth1,ens3,lo,docker0)? (global,eth0,ens3)?',
  wg: '(show)? word? (allowed-ips,endpoints,fwmark,latest-handshakes,listen-port,peers,persistent-keepalive,public-key,transfer)?',
  /** "-i" shows the passwords by which routers sign their connections. */
  ss: ['-tulpanesmwx46H filter*', '-tulpanesmwx46H (state) word filter*'],
  netstat: '-tulpanrs',
  lsof: ['-nPt -i?inet -s?(TCP:LISTEN) -p:count (+L1,+D,+d)* place*', '-nPt -i!inet -s?(TCP:LISTEN)'],
  'iptables,ip6tables': ['-L! -n! -v -t:word --line-numbers word?', '-S! -t:word word?'],
  'ufw,nft,chronyc': '(status,list,tracking,sources) (verbose,numbered,ruleset,tables)?',
  'fail2ban-client,supervisorctl': '(status) word?',
  ping: '-c!coarse -46nq -W:coarse -w:coarse anchor',
  'host,nslookup': 'anchor',
  dig: 'query* anchor query*',
  nc: '-z! -46vn -w:coarse (localhost,127.0.0.1) count',
  curl: [
    '-sSkfivI46 -m:count -w:written -o:(/dev/null) --max-time:count --connect-timeout:count health*',
    // Who follows could be sent to a page of this machine that does something.
    '-sSLfI46 -m:count -w:written -o:(/dev/null) --max-time:count --connect-timeout:count anchor',
  ],
  'openssl x509':
    '= | -noout! -dates -enddate -startdate -subject -issuer -text -serial -fingerprint -sha256 -checkend:count -in:certificate -ext:(subjectAltName)',
  'openssl s_client': '= -showcerts -connect!ownPort',
  openssl: '= ...',
  certbot: '(certificates)',

  // Packages
  'apt list,apt show,apt policy,apt-cache policy,apt-cache show,apt-mark showhold,apt-mark showmanual':
    '--installed --upgradable word*',
  'apt,apt-cache,apt-mark,pip,pip3': '...',
  rpm: ['-q! -a! --last word*', '-q! -il package*'],
  'pip list,pip3 list,pip show,pip3 show,yum list,dnf list,yum info,dnf info,yum repolist,dnf repolist,yum check-update,dnf check-update':
    'word*',
  'yum,dnf': '-q ...',
  'apt-get': ['-s! (upgrade,dist-upgrade,autoremove)', '--dry-run! (upgrade,dist-upgrade,autoremove)'],

  // Containers
  'docker ps,docker images,docker version,docker info,docker port,docker network ls,docker volume ls,docker system df,docker container ls,docker image ls':
    '-aqv --all --quiet --format:listed -f:listed --filter:listed item*',
  'docker logs,docker container logs': '-t -n:count --tail:count --since:text --timestamps item',
  'docker stats': '--no-stream! --format:listed item*',
  /** Where it isn't root anyway, a look needs no more rights. */
  'docker exec': '+secretive -i -u:(www-data,postgres,mysql,redis,nginx) item command',
  'docker inspect': ['-f!state item*', '--format!state item*', '+secretive item*'],
  'docker compose ps,docker compose images,docker compose top':
    '+project -aq --all --quiet --services --format:listed item*',
  'docker compose logs': '+project -t -n:count --tail:count --since:text --timestamps --no-color item*',
  'docker compose,docker container,docker image,docker network,docker volume,docker system,docker': '...',
  'kubectl get':
    '-A -l:text --selector:text --sort-by:(.lastTimestamp,.metadata.creationTimestamp) --all-namespaces --no-headers -o:(wide,name) --output:(wide,name) resource resource*',
  'kubectl describe': '+secretive -l:text resource word*',
  'kubectl logs':
    '-p -c:word -l:text --tail:count --since:word --timestamps --previous --all-containers --prefix resource?',
  'kubectl top': '-A --all-namespaces --containers --sort-by:(cpu,memory) (node,nodes,pod,pods) word*',
  /** Google's looks for "-s", the name of a server, in each "-ab" that it doesn't know: also in "-lsomewhere". */
  kubectl: '= -n:word --namespace:word ...',

  // Databases
  pg_isready: '-h:(localhost,127.0.0.1) -p:(5432) -U:word -d:word',
  /** Whoever has set a password may find it in what is running. */
  'mysql,mariadb': '+secretive -BENst -u:word -e!mysqlQuestion',
  'mysqladmin,mariadb-admin': '+secretive -u:word (extended-status,ping,processlist,status,version)',
  psql: ['+secretive -AtxXq -U:word -d:word -P:(pager=off) -c!postgresQuestion word?', '-l! -U:word'],
  'redis-cli,valkey-cli': [
    '-p:count (ping,PING,dbsize,DBSIZE,info,INFO) (memory,clients,keyspace,replication,stats,server,persistence,cpu)?',
    '-p:count (config,CONFIG) (get,GET) (maxmemory,maxmemory-policy,maxclients,save,appendonly)',
  ],
  'git status': '+opens -sb --short --branch --porcelain',
  'git log':
    '+opens -C -# -n:count --oneline --stat --name-only --graph --all --decorate --since:text --until:text --date:(short,iso,relative,local) --format?message --pretty?message',
  'git show,git diff': '+opens -C --stat! commit?',
  'git branch,git remote,git tag,git ls-files': '+opens -avr --all --show-current',
  /** Old versions lack some parts, such as "worktree": there a project can give that name to a command of its own. */
  git: '-C:name --no-pager ...',

  // Settings of web servers
  nginx: ['-v!', '-t! -q', '+secretive -T! -q'],
  'apachectl,apache2ctl,httpd': ['+secretive -S!', '-M!', '-t!', '(configtest)'],
  php: ['-m!', '-v!'],
  sshd: ['-t!', '-T!'],
};

/**
 * These look by themselves. They stand here for servers whose kernel can't prove it, with the files that all may read.
 * Of "awk" and "sed" they hold what prints lines and columns, and no more of their languages.
 */
const others: typeof services = {
  timeout: 'seconds command',
  /** With any other word in front it starts what it names, and "-v" is for that. */
  command: '-v!word',
  'ls,ll': '-aAdFhilnrRsSt1 --color?word --full-time place place*',
  'stat,namei,readlink,realpath': '-fLlmo -c:text place*',
  find: '= -L -xdev -type:word -name:text -iname:text -size:count -mtime:count -mmin:count -maxdepth:count -mindepth:count -o -empty -ls -printf:text -exec:(ls) -l -lh -la -lah place place* ({})? (+,;)?',
  '[,test': '-f:place -d:place -e:place -r:place -s:place -w:place -x:place (])?',
  du: '-achkmsx -d:count --max-depth:count --apparent-size place place*',
  df: ['-ahikmPT -x:word --output?word disk*', '-ahikmPT disked disked*'],
  top: '-b! -n!coarse -cH -w:count -p:word -u:word -o:column',
  'cat,zcat,diff,md5sum,sha256sum': ['-nfu file file*', '| -n'],
  'head,tail': ['-- -# -qv -n:count -c:count file file*', '| -# -n:count -c:count'],
  'grep,egrep': [
    '-EFPchHilnqrvw -A:count -B:count -C:count -m:count text file file*',
    '| -EFPchHilnqvwo -A:count -B:count -C:count -m:count text',
  ],
  wc: ['-lwc file file*', '| -lwc'],
  sort: '| -bfghnrRuV -k:text -t:text',
  'uniq,column': '| -cdtu',
  cut: ['-s -d:text -f:text -c:text file file*', '| -s -d:text -f:text -c:text'],
  awk: ['-F:text columns file file*', '| -F:text columns'],
  sed: ['-n! lines file file*', '| -n! lines'],
  printf: '(%s,%s\\n) anything*',
  tr: '| -ds text text?',
  'nproc,whoami,true,date,lscpu,arch,tty,runlevel,locale,sensors,lastlog,findmnt': '',
  'last,lastb': '-# -aFixw -n:count (reboot,shutdown)?',
  'id,groups,getent': '-ugGn (passwd,group)* (root,www-data,nginx,postgres,mysql,sudo,docker,deploy)*',
  'sysctl,ulimit': '-n kernelSetting*',
  'w,who,pstree': '-abhHp',
  'which,dpkg,dpkg-query': '-lLsS word*',
  'pgrep,pidof': '-acflnoxu word',
  'vmstat,iostat,mpstat,pidstat,sar': ['-dhkmrstuwxyz', '-dhkmrstuwxyz -P:(ALL) coarse coarse'],
  'python3,python,node,npm,ruby,perl,go,gcc,make,composer,bash,cargo,rustc': ['-v!', '-V!'],
  echo: 'anything*',
};

export const knownPrograms = { ...services, ...others };
const names = `${Object.keys(services)}`.replace(/ [^,]*/g, '').replaceAll(',', '|');
export const namesOfServices = new RegExp(`^(${names})$`);
