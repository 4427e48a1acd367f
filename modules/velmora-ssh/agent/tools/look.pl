# Runs a command that can look and do nothing else, with the help of a newer Linux (seccomp user notification).
# The kernel holds each call that opens a file, starts a program or would change something until this process has
# decided. What is open this process opens itself and hands over, so neither a link nor a race leads to another
# file. At the first other thing the command ends, and a line behind the token says why: then the user is asked for
# the real run.
#
# Landlock stands behind that: whatever gets past this process can still write nothing, and reads programs and
# "/etc" only.
#
# What needs a service or root's rights can't look in here. Where such a program starts, Velmora hears the
# arguments that it has really got. If it knows that they only look, the program runs outside, written anew as
# it was understood, and the process that wanted it ends with its exit code. All else behind "sudo" runs in
# here once more, as root.
use strict;
use warnings;
use Config;
my ($services, $openFiles, $openTexts, $secretText, $secretNames, $projectsInUsr) = (__PATTERNS__);

# Behind "sudo" the one outside waits for what is said in a file of its own, and both end with it.
my ($told, $toldName) = (undef, $outer && readlink $outer);
# Opened anew, so that no program can change how it is written to. A pipe takes up to 4096 letters at once,
# and nothing of others comes in between.
open $told, '>>', $outer || '/proc/self/fd/2' or $outer ? exit 125 : ($told = \*STDERR);
syswrite $told, "\n" if $outer;

sub report {
  syswrite $told, substr(join('', "\x1e$token ", map { tr/\0-\x1f/?/r } @_), 0, 4000) . "\n";
}
sub explain { report(@_); exit 125 }
$Config{archname} =~ /^(x86_64|aarch64)/ or explain('cannot');
my $isArm = $1 eq 'aarch64';

# What this script itself calls, in the kernel's numbers
my %system = map { my ($name, $x86, $arm) = split /:/; ($name => $isArm ? $arm // $x86 : $x86) } qw(
  prctl:157:167 seccomp:317:277 clone:56:220 setsid:112:157 prlimit:302:261 memfd_create:319:279 dup3:292:24
  ppoll:271:73 bind:49:200 pidfd_open:434 close_range:436 pidfd_getfd:438 landlock_create:444
  landlock_add:445 landlock_restrict:446
);
my %prctl = (endWithParent => 1, dropPower => 24, adoptOrphans => 36, noNewPrivileges => 38);
my %held = (next => 0xC0502100, answer => 0xC0182101, isThere => 0x40082102, giveFile => 0x40182103);
my %error =
  (missing => 2, noDevice => 6, badFile => 9, closed => 13, exists => 17, loop => 40, noProtocol => 93);

# Each call by its number, and which argument is a path. In front of those of "...at" stands a folder.
my %calls;
for (qw(
  open:2::0 openat:257:56:1 execve:59:221:0 clone:56:220 fork:57 vfork:58 kill:62:129 tkill:200:130
  tgkill:234:131 socket:41:198 connect:42:203 bind:49:200 readlink:89::0 readlinkat:267:78:1 creat:85::0
  truncate:76:45:0 rename:82::1 renameat:264:38:3 renameat2:316:276:3 mkdir:83::0 mkdirat:258:34:1
  rmdir:84::0 unlink:87::0 unlinkat:263:35:1 link:86::1 linkat:265:37:3 symlink:88::1 symlinkat:266:36:2
  mknod:133::0 mknodat:259:33:1 chmod:90::0 fchmod:91:52 fchmodat:268:53:1 chown:92::0 fchown:93:55
  lchown:94::0 fchownat:260:54:1 utime:132::0 utimes:235::0 futimesat:261::1 utimensat:280:88:1
  setxattr:188:5:0 lsetxattr:189:6:0 fsetxattr:190:7 removexattr:197:14:0 lremovexattr:198:15:0
  fremovexattr:199:16 rt_sigqueueinfo:129:138 rt_tgsigqueueinfo:297:240 unshare:272:97 setns:308:268
  execveat:322:281 mount:165:40 umount:166:39 reboot:169:142 swapon:167:224 swapoff:168:225
  sethostname:170:161 setdomainname:171:162 settimeofday:164:170 clock_settime:227:112 chroot:161:51
  init_module:175:105 finit_module:313:273 delete_module:176:106 setuid:105:146 setgid:106:144
  setreuid:113:145 setregid:114:143 setresuid:117:147 setresgid:119:149 setgroups:116:159
  setpriority:141:140 ioprio_set:251:30 sync:162:81 sched_setparam:142:118 sched_setscheduler:144:119
  sched_setaffinity:203:122 sched_setattr:314:274 ptrace:101:117 syslog:103:116 shmctl:31:195 semctl:66:191
  msgctl:71:187 access:21::0 faccessat:269:48:1 faccessat2:439:439:1 keyctl:250:219 bpf:321:280
  perf_event_open:298:241 quotactl:179:60 flock:73:32 acct:163:89 add_key:248:217 request_key:249:218
  shmget:29:194 semget:64:190 msgget:68:186
))
{
  my ($name, $x86, $arm, $path) = split /:/;
  my $number = $isArm ? $arm : $x86;
  $calls{$number} = [$name, $path // ''] if $number;
}
# All other calls that looking takes. The rest seems to be missing: of much a whole machine has only so many,
# and from a file in memory a program could take code that speaks in its name.
my @harmless = map { [/\d+/g] } $isArm
  ? qw(
  8-13 17 19-24 31 43-44 46-50 57 59 61-77 79-80 82-83 85-87 90-96 98-103 107-111 113-116 120-121 123-128
  132-137 139 141 148 150-156 158 160 163-169 171-179 201-202 204-216 223 226-227 232-233 236 242-243 260
  266 269 275 278 283 285-287 291
  )
  : qw(
  0-1 3-8 10-15 17-28 32-40 43-48 50-52 54-55 60-61 63 74-75 77-81 95-100 102-104 107-111 115 118 120-128
  130-131 135 137-138 140 143 145-148 157-160 186-187 191-196 201-202 204-205 211 213 217-219 221-226
  228-233 239 247 252 262 269-271 273-276 278 281-293 295-296 299 307 309 315 318 324 326-328 332 334
  );

# Flags of "open"; whoever sets one of the first changes a file, or makes one
my ($changing, $onlyPath) = (01103, 010000000);
my ($directory, $noFollow) = $isArm ? (040000, 0100000) : (0200000, 0400000);

# The kernel's part, in its own language: load a number, compare it and jump so many steps on, answer
sub step { pack 'SCCL', @_ }
sub load { step(0x20, 0, 0, $_[0]) }
sub answer { step(0x06, 0, 0, $_[0]) }

sub on {
  my ($number, @steps) = @_;
  my $steps = join '', @steps;
  step(0x15, 0, length($steps) / 8, $number) . $steps;
}
my ($allow, $ask, $error) = (0x7fff0000, 0x7fc00000, 0x00050000);
my ($notPermitted, $unknown) = map { $error | $_ } 1, 38;
my ($argument0, $argument1, $argument2, $argument3) = (16, 24, 32, 40);
my ($fcntl, $ioctl, $socketPair) = $isArm ? (25, 29, 199) : (72, 16, 53);
# Sessions of a website are called after the cookies that open them, and only root may list them.
my $hasSessions = !$> && grep { -d } glob '/var/lib/php*/session*';
my $filter = join(
  '',
  load(4), step(0x15, 1, 0, $isArm ? 0xC00000B7 : 0xC000003E), answer($unknown), load(0),
  # Root may write, though not in here, and programs ask for that.
  $>
  ? ()
  : map({ on($_->[0], load($_->[1]), step(0x45, 0, 1, 2), answer($ask), answer($allow)) }
    [$isArm ? 48 : 269, $argument2],
    [439, $argument2],
    $isArm ? () : [21, $argument1]),
  # The kernel's messages may be read, not cleared.
  on($isArm ? 116 : 103, load($argument0), map({ on($_, answer($allow)) } 2, 3, 9, 10), answer($ask)),
  # Of all newer calls, and those in another numbering, only "close_range" and "faccessat2"
  map({ on($_, answer($allow)) } 436, 439),
  step(0x35, 0, 1, 424),
  answer($unknown),
  map({ step(0x35, 0, 2, $_->[0]) . step(0x25, 1, 0, $_->[-1]) . answer($allow) } @harmless),
  # A session of its own seems to begin.
  on($isArm ? 157 : 112, answer($error)),
  # A folder shows only names.
  map({ on(
        $_,
        load($calls{$_}[1] ? $argument2 : $argument1),
        step(0x45, 2, 0, $onlyPath),
        step(0x45, 2, 0, $changing),
        step(0x45, 0, 1, $directory),
        answer($hasSessions ? $ask : $allow),
        answer($ask)
  ) } grep { $calls{$_}[0] =~ /^open/ } keys %calls),
  # Its own priority seems to change, not that of its user.
  map({ on(
        $_, load($argument0), step(0x25, 0, 1, 1),
        answer($ask), load($argument1), on(0, answer($error)),
        answer($ask)
    ) }
    grep { $calls{$_}[0] =~ /prio/ } keys %calls),
  # By others an open file sends signals to any process, or keeps them from writing to it.
  on(
    $fcntl, load($argument1),
    map({ on($_, answer($error)) } 6, 7, 37, 38),
    map({ on($_, answer($allow)) } 0 .. 5, 1030, 1032),
    answer($notPermitted)
  ),
  # Only what terminals, files and networks are asked
  on(
    $ioctl, load($argument1),
    map({ on($_, answer($allow)) } 0xC020660B, 0x80086601, 0x8913, 0x8921, 0x8927, 0x8933, 0x8942),
    step(0x35, 0, 1, 0x5500),
    answer($ask), answer($allow)
  ),
  # The limit of memory leaves out stacks, and what programs share.
  on(
    $isArm ? 222 : 9,
    load($argument3),
    step(0x45, 0, 1, 0x100),
    answer($notPermitted),
    step(0x54, 0, 0, 0x21),
    on(0x21, answer($notPermitted)),
    answer($allow)
  ),
  on($system{prlimit}, load($argument0), on(0, answer($allow)), answer($ask)),
  # Of the other kinds each end can also write to any service, and for other families the kernel loads parts
  # of itself.
  on(
    $socketPair, load($argument0),
    on(1, load($argument1), step(0x54, 0, 0, 15), on(1, answer($allow))), answer($notPermitted)
  ),
  map({ on($_, answer($ask)) } grep { $calls{$_}[0] !~ /^open/ } keys %calls),
  answer($unknown)
);

my $version = syscall $system{landlock_create}, 0, 0, 1;
open my $mounts, '<', '/proc/self/mountinfo' or explain('cannot');
# There any name is looked up on other machines.
explain('cannot') if $version < 1 || grep { / - (autofs .*\bindirect|afs)\b/ } <$mounts>;
syscall $system{prctl}, $prctl{adoptOrphans}, 1, 0, 0, 0;
@ENV{ qw(SHLVL LC_CTYPE PYTHONDONTWRITEBYTECODE npm_config_logs_max npm_config_logs_dir
  npm_config_update_notifier) } = (1, 'C.UTF-8', 1, 0, '/usr', 'false');
@ENV{qw(GIT_OPTIONAL_LOCKS GIT_CONFIG_COUNT GIT_CONFIG_KEY_0 GIT_CONFIG_VALUE_0)} =
  (0, 1, 'diff.autoRefreshIndex', 'false');
# A name with a line feed must not pass for two files.
$ENV{QUOTING_STYLE} = 'c-maybe';
# What it lacks or limits here a look must not tell as the server's.
my @lacking = grep { /^(?!(OLD)?PWD$)([A-Z]\w+|\w+_proxy)$/ && !exists $ENV{$_} } split ' ',
  delete $ENV{velmora_names} // '';
# If it does more, that counts.
my $closed;
for (@lacking) { $closed = [time, "reads the variable $_", 1] if $command =~ /\b$_\b/ }
my $listsVariables = qr{
  (^|[;&|(\n]\s*)(env|printenv|export|declare|set|locale)\s*($|[|;&>)])
  | \bos\.environ\b(?!\W+\w)
  | \b(export|declare)[ ]-p
  | \b(echo|printf)\b[^;|&]*\$\{?PATH\b
}x;
$closed = [time, 'reads variables', 1] if $command =~ $listsVariables;
$closed = [time, 'reads its limits', 1]
  if $command =~
  m{\bulimit\b(?! -[HSnu]+\b)|\b(pr|getr)limit\b|/(self|\$\$)/(limits|status|environ)\b|\bcapsh\b};
# The user's own order of folders: what lies elsewhere can't start in there, and what runs outside is found by
# the usual one.
my $folders = join ':', delete $ENV{velmora_path} // (), $ENV{PATH};
my %own = map { ($_ => 1) } "PATH=$folders", map { "$_=$ENV{$_}" } keys %ENV;

# It got this text there, and gets the answers to its questions. Who closes that line no longer wants it.
my $line;
if (!$outer) {
  chdir $ENV{HOME};
  open $line, '<&', 0;
  open STDIN, '<', '/dev/null';
}

pipe my ($reader, $writer);
# It shares the open files until it starts the shell: so the kernel's questions arrive here, too.
my $shell = syscall $system{clone}, 0x400 | 17, 0, 0, 0, 0;
explain('starts too many programs') if $shell < 0;
if (!$shell) {
  my $must = sub { return $_[0] if $_[0] >= 0; syswrite $writer, pack "l", -1; exit };
  syscall $system{setsid};
  # It ends with this process.
  syscall $system{prctl}, $prctl{endWithParent}, 9, 0, 0, 0;
  setpriority 0, 0, 10;
  if (open my $first, '>', '/proc/self/oom_score_adj') { print $first 1000 }
  # Seconds of work, bytes of files in memory, of memory itself and of a stack, no dumps
  syscall $system{prlimit}, 0, $_->[0], pack('QQ', ($_->[1]) x 2), 0
    for [0, 100], [1, 0], [2, 2_000_000_000], [3, 8_000_000], [4, 1];
  syscall $system{close_range}, 3, 0xffffffff, 4;
  my $all = (1 << ($version >= 5 ? 16 : $version >= 3 ? 15 : $version >= 2 ? 14 : 13)) - 1;
  # landlock_ruleset_attr: files, networks, scopes
  my $rules = pack 'QQQ', $all, $version >= 4 ? 3 : 0, $version >= 6 ? 3 : 0;
  my $set = $must->(syscall $system{landlock_create}, $rules, $version >= 6 ? 24 : $version >= 4 ? 16 : 8, 0);
  for (qw(/ /usr /bin /sbin /lib /lib32 /lib64 /etc/needrestart /etc/update-motd.d)) {
    opendir my $folder, $_ or next;
    # Names, and of programs also to read and to start them
    $must->(
      syscall $system{landlock_add},
      $set, 1, my $rule = pack('Ql', $_ eq '/' ? 0b1000 : 0b1101, fileno $folder), 0
    );
  }
  # Root may look into closed folders, and has no other power left.
  if (!$>) { $_ == 2 or syscall $system{prctl}, $prctl{dropPower}, $_, 0, 0, 0 for 0 .. 63 }
  $must->(syscall $system{prctl}, $prctl{noNewPrivileges}, 1, 0, 0, 0);
  $must->(syscall $system{landlock_restrict}, $set, 0);
  my $program = pack 'Sx6P', length($filter) / 8, $filter;
  syswrite $writer, pack 'l', $must->(syscall $system{seccomp}, 1, 8, $program);
  # Anybody sees its arguments.
  @ENV{qw(velmora_command PATH)} = ($command, $folders);
  exec {$_} $_, '-c', qq(eval "unset velmora_command\n\$velmora_command")
    for grep { -x } qw(/bin/bash /bin/sh);
  exit 126;
}
# Seconds of work: a signal doesn't break into a long comparison.
syscall $system{prlimit}, 0, 0, my $seconds = pack('QQ', 60, 90), 0;
sysread $reader, my $number, 4;
my $listener = unpack 'l', $number;
explain('cannot') if $listener < 0;
open my $questions, '+<&=', $listener or explain('cannot');

sub contentOf { open my $file, '<', $_[0] or return ''; read $file, my $text, 1_000_000; return $text }
sub sessionOf { return contentOf("/proc/$_[0]/stat") =~ /.*\) \S+ \S+ \S+ (\d+)/s ? $1 : 0 }

sub processes {
  return grep { sessionOf($_) == $shell } map { m{(\d+)} } glob '/proc/[0-9]*';
}
my %outside;

sub endOutside {
  # What looks behind "sudo" ends by itself as soon as its file is gone, with all that it has started.
  my @others = grep { !$outside{$_}[3] } @_;
  kill KILL => map { -$_ } @others;
  system 'sudo', '-n', 'kill', '-KILL', '--', map { -$_ } @others
    if grep { $outside{$_}[5] eq 'sudo' } @others;
  delete @outside{@_};
}

sub finish {
  endOutside(keys %outside);
  # What waits for a lost disk can't be ended.
  for (1 .. 50) {
    my @left = processes();
    last if !@left;
    kill KILL => @left;
    1 while waitpid(-1, 1) > 0;
    select undef, undef, undef, 0.01;
  }
}
sub end { finish(); explain(@_) }
$SIG{TERM} = $SIG{HUP} = $SIG{XCPU} = $SIG{ALRM} = sub { finish(); exit 143 };
# A signal while a file is handed over would have the kernel hand over the standard input in its place.
$SIG{CHLD} = 'DEFAULT';

my $canRead;

sub memoryOf {
  my ($pid, $at, $length, $new) = @_;
  # Some programs keep theirs closed, and others have ended meanwhile.
  open my $memory, '+<:raw', "/proc/$pid/mem"
    or $! == 2 ? return '' : end($canRead ? 'hides its memory' : 'cannot');
  $canRead = 1;
  sysseek $memory, $at, 0;
  return syswrite $memory, $new if defined $new;
  sysread $memory, my ($bytes), $length;
  return $bytes // '';
}
sub textAt { return memoryOf(@_, 4096) =~ /^([^\0]*)/ ? $1 : '' }

sub wordsAt {
  my ($pid, $at) = @_;
  my @words;
  $_ ? push @words, textAt($pid, $_) : return @words for unpack 'Q*', memoryOf($pid, $at, 1600);
  return;
}
my %standard = (in => 0, out => 1, err => 2);

# The way to a file that leads there from here, too
sub pathOf {
  my ($pid, $path, $folder) = @_;
  $path =~ s{^/dev/fd(?=/|$)}{/proc/self/fd};
  $path =~ s{^/dev/std(in|out|err)$}{'/proc/self/fd/' . $standard{$1}}e;
  $path =~ s{^/proc/(thread-)?self(?=/|$)}{/proc/$pid};
  return $path if $path =~ m{^/} || $path eq '';
  my $number = unpack 'l', pack 'L', ($folder // -100) & 0xffffffff;
  return "/proc/$pid/" . ($number == -100 ? 'cwd' : "fd/$number") . "/$path";
}

sub find {
  my ($path, $flags) = @_;
  sysopen(my $file, $path, $onlyPath | $flags) or return;
  return ($file, readlink '/proc/self/fd/' . fileno $file);
}
sub programOf { return readlink("/proc/$_[0]/exe") // '' }

sub nameOf {
  my ($path, $flags) = @_;
  my ($folder, $rest) = $path =~ m{^(.*)/+([^/]+)/*$}s;
  return (find($path, $flags))[1] // (defined $rest ? (nameOf($folder, 0) . "/$rest") =~ tr{/}{}sr : $path);
}
my $interpreters = qr{/(\w*sh|make|git|java|(perl|python|node|php|ruby|lua)[\d.]*)$};
# The question says so if somebody else owns it, or any user may change it. Of something new its folder
# counts.
sub about {
  my ($does, $path, $program, $flags) = @_;
  my ($mode, $owner, $group) = ($flags ? lstat $path : stat $path)[2, 4, 5];
  my @owners = ($owner // (stat $path =~ s{[^/]*$}{.}r)[4], (lstat $path)[4]);
  # Root works on files of others all day, but whose programs it runs counts.
  my $runs = $does eq 'starts' || ($program // '') =~ $interpreters;
  my $isForeign =
       (($mode // 0) & 0170000) == 0100000
    && ($mode & 2 || $runs && $mode & 020 && ($group && $group != $> || (getgrgid $group)[3]))
    || grep { $_ && $_ != $> && $_ != ($ENV{SUDO_UID} // 0) } @owners;
  return $does . (($> || $runs) && $isForeign ? ' for others ' : ' ') . nameOf($path, $flags // 0);
}

# By another name a program may take it for a part of itself: Python for a "json.py" in the folder that it is
# in.
sub isItsName { my ($name, $path) = @_; return $name =~ m{/\Q${\($path =~ s{.*/}{}sr)}\E$} }
# An open file of its own
sub takeFile {
  my ($pid, $number) = @_;
  my $process = syscall $system{pidfd_open}, $pid, 0;
  my $taken = syscall $system{pidfd_getfd}, $process, $number + 0, 0;
  open my $closed, '<&=', $process;
  my $file;
  return open($file, '+<&=', $taken) ? $file : undef;
}
# Git repeats what it can't make sense of, and a project's links and settings may lead it to any file.
sub isOfGit {
  my ($name, $pid, $path) = @_;
  # The address of a remote may hold a token.
  return 0
    if !isItsName($name, $path)
    || contentOf("/proc/$pid/cmdline") =~ /\0remote\0/
    && contentOf($name) =~ m{://(?![\w.-]{1,11}@)(\S*=|[^/\s]*@)};
  return 1
    if $name =~
    m{^/etc/gitconfig$|/(\.git(/.*|config|ignore|attributes)?|\.config/git/(config|ignore|attributes))$};
  my $folder = "/proc/$pid/cwd";
  # By such a setting a home folder can pass for the project's.
  return
       $name !~ $secretNames
    && (-e "$folder/.git" || -e "$folder/HEAD")
    && index($name, readlink($folder) . '/') == 0;
}
# Other variables could make it another program.
sub isPlain {
  return !grep { !$own{$_} && !/^(_|(OLD)?PWD|SHLVL|LANG|LC_\w+)=|^GIT_DIR=\.git$/ } @_;
}
my %trusted;

sub isTrusted {
  my ($pid) = @_;
  return
       programOf($pid) =~ m{^/usr/(bin|lib/git-core)/git$}
    && $trusted{ contentOf("/proc/$pid/cmdline") }
    && isPlain(split /\0/, contentOf("/proc/$pid/environ"));
}
# Chinese keyboards type ":" and "=" in another form.
sub inOneForm {
  my ($text) = @_;
  $text =~ s/\xef\xbc([\x81-\xbf])/chr(ord($1) - 0x60)/ge;
  $text =~ s/\xef\xbd([\x80-\x9e])/chr(ord($1) - 0x20)/ge;
  # In GBK
  $text =~ s/\xa3([\xba\xbd])/chr(ord($1) - 0x80)/ge;
  return $text =~ s/\xe3\x80\x80/ /gr;
}

sub isOpen {
  my ($name, $pid, $file, $mode, $path) = @_;
  my $type = $mode & 0170000;
  return $name !~ m{/sessions?$} || $mode & 4 if $type == 0040000;
  return 1 if $name =~ m{^(/dev/(null|zero|full|u?random)$|/proc/$pid/)};
  return 0 if $type != 0100000 || $name =~ /[\0-\x1f]/ || length $name > 1000;
  # In a container another file has that name.
  return 0 if join(' ', (stat $file)[0, 1]) ne join(' ', (stat $name)[0, 1]);
  # "/etc/mtab" leads to this process.
  return $mode & 4 && ($name =~ m{^/proc/$$/} || isItsName($name, $path))
    if $name =~ m{^/(proc|sys(?!/kernel/(debug|tracing)))/};
  return 1 if isTrusted($pid) && isOfGit($name, $pid, $path);
  my ($user, $group) = (stat $file)[4, 5];
  # Only root and the user have written it. Many users have a group of their own, with the same number.
  my $isAlone = sub { $_[0] == $_[1] && !(getgrgid $_[0])[3] };
  my $isOurs = !($mode & 2) && (!$user || $user == $>) && (!($mode & 020) || $isAlone->($group, $user));
  # Asked for elsewhere, it lies behind a link, which others may move.
  my $asked = $path =~ s{^(/proc/\d+/(cwd|fd/\d+))}{readlink $1}er;
  my $beginning = sub {
    sysopen my $text, '/proc/self/fd/' . fileno $file, 04000 or return "\x7fELF";
    read $text, my ($read), $_[0];
    return $read;
  };
  if ($name =~ $openFiles) {
    # Whoever may write to a project's folder can call any file a log.
    my ($access, $owner, $team) = (stat $name =~ s{/[^/]*$}{}r)[2, 4, 5];
    return 0
      if !isItsName($name, $path) && $asked !~ $openFiles
      || $owner && $owner != $user
      || $name !~ m{^/(var|run)/} && ($access & 2 || $access & 020 && !$isAlone->($team, $owner));
    # No log is a library.
    return $beginning->(4) ne "\x7fELF";
  }
  # What others have written some programs would take for an order, or for a part of themselves.
  my $isData = programOf($pid) !~ $interpreters;
  if ($name =~ $openTexts && ($name =~ m{^/etc/} || $isData || $isOurs && isItsName($name, $path))) {
    my $text = inOneForm($beginning->(300_001));
    return length $text <= 300_000 && $text !~ /\0|$secretText/mo;
  }
  # What every user of the server may read of its system is no secret there. A project's files are often open
  # by mistake.
  return 0 if !($isOurs || $isData) || !($mode & 4) || grep {
    !m{^/(?!$projectsInUsr)(usr|s?bin|lib\w*|etc|boot|(var/)?run(?!/secrets)|var/(lib|cache)/(dpkg|apt))/}
  } $name, $asked;
  my $above = $name;
  while ($above =~ s{/[^/]+$}{} && $above) { return 0 if !((stat $above)[2] & 1) }
  return 1;
}

# A text by a path that only this user's processes and root can open
my $files = 0;

sub fileOf {
  my $name = 'velmora ' . ++$files;
  my $number = syscall $system{memfd_create}, $name, 1;
  open my $file, '+<&=', $number or end('cannot');
  syswrite $file, $_[0];
  open my $readable, '<', "/proc/self/fd/$number" or end('cannot');
  return ($readable, "/proc/$$/fd/" . fileno $readable);
}

sub runOutside {
  my ($pid, $folder, $files, @command) = @_;
  my $child = fork // end('cannot');
  setpgrp $child, $child;
  return $child if $child;
  $ENV{PWD} = $folder;
  chdir "/proc/$pid/cwd";
  syscall $system{dup3}, fileno $files->[$_], $_, 0 for 0 .. 2;
  exec { $command[0] } @command or kill KILL => $$;
}

# seccomp_notif_resp: id, val, error, flags
sub reply { my $answer = pack 'QqlL', @_; ioctl $questions, $held{answer}, $answer }

my $changesNetworks = qr{^(\S*/)?(
  ss\0(.*\0)?-(\w*K|-k)
  | (ip|tc|bridge)\0(?!(-(?!b\0|ba)\w+\0)*([ar]\w*\0s\0.*|\w+\0((show|list|ls|get)\0.*)?)?$)
)}sx;
my $forks = 0;
my ($code, $ended, %last);
for (; ;) {
  my $poll = pack 'lSSlSS', $listener, 1, 0, $line ? fileno $line : -1, 1, 0;
  my $tenth = pack 'qq', 0, 100_000_000;
  syscall $system{ppoll}, $poll, 2, $tenth, 0, 8;
  my ($state, $isClosed) = unpack 'x6Sx6S', $poll;
  finish(), exit 143 if $isClosed || $outer && $toldName ne (readlink $outer // '');
  for my $child (keys %outside) {
    my ($id, $pid, $at, $said, undef, $program) = @{ $outside{$child} };
    # Whoever waits for it may have been ended.
    ioctl($questions, $held{isThere}, my $copy = pack 'Q', $id) or endOutside($child), next;
    next if waitpid($child, 1) != $child;
    my $code = $? & 127 ? 128 + ($? & 127) : $? >> 8;
    delete $outside{$child};
    end("starts $program") if $code == 125 && !$said;
    if ($said) {
      my $text = contentOf('/proc/self/fd/' . fileno $said);
      end($text ? $1 : 'starts sudo') if !$text || $text =~ /\x1e (.*)/;
    }
    my ($end) = fileOf("#!/bin/sh\nexit $code\n");
    my $number = ioctl $questions, $held{giveFile}, my $given = pack 'QLLLL', $id, 0, fileno $end, 0, 0;
    memoryOf($pid, $at, 0, '/dev/fd/' . ($number + 0) . "\0") if $number;
    reply($id, 0, 0, 1);
  }
  if (!defined $code && waitpid($shell, 1) == $shell) { ($code, $ended) = ($?, time) }
  # Nobody is left.
  if ($state & 16) {
    explain($closed->[1]) if $closed;
    waitpid $shell, 0 if !defined $code;
    $code //= $?;
    exit($code & 127 ? 128 + ($code & 127) : $code >> 8);
  }
  end('leaves programs running') if defined $code && time > $ended + 1;
  end($closed->[1]) if $closed && time > $closed->[0] + 1;
  my $question = "\0" x 80;
  next if !($state & 1) || !ioctl $questions, $held{next}, $question;
  # seccomp_notif: id, pid, flags, and of the call its number, architecture, place and arguments
  my ($id, $pid, $number, @given) = (unpack 'QLLlLQQ6', $question)[0, 1, 3, 6 .. 11];
  my ($call, $at) = @{ $calls{$number} // [$number == $ioctl ? 'works on a device' : 'changes limits', ''] };
  my $fail = sub { reply($id, 0, -$_[0], 0) };
  my $goOn = sub { reply($id, 0, 0, 1) };
  # seccomp_notif_addfd: id, flags, srcfd, newfd, newfd_flags
  my $give = sub {
    my $answer = pack 'QLLLL', $id, 2, fileno $_[0], 0, 02000000;
    ioctl $questions, $held{giveFile}, $answer or $fail->($!);
  };
  my $path =
    $at eq ''
    ? undef
    : pathOf($pid, textAt($pid, $given[$at]), $at && $call =~ /at2?$/ ? $given[$at - 1] : undef);

  if ($call =~ /^open/) {
    my $flags = $given[$at + 1];
    # To hand over each folder takes too long.
    my $isFolder = $flags & $directory && !($flags & $changing);
    $goOn->(), next if $hasSessions && $isFolder && $path !~ m{(^|/)(sessions?|\.{0,2})/*$};
    # There is no terminal, but a shell looks for it.
    $fail->($error{noDevice}), next if $path eq '/dev/tty';
    my ($file, $name) = find($path, $flags & $noFollow);
    # As it stands: in the other direction it could read what is on its way to Velmora, and by another's write
    # to a shell.
    my $own =
      $file && $name =~ m{^(pipe:|/memfd:)} && $path =~ m{^/proc/$pid/fd/(\d+)$} && takeFile($pid, $1);
    $give->($own), next if $own;
    if ($flags & $changing) {
      # It writes a new file, which then takes the place of the one that it has just opened.
      $path = $last{$pid} // $path if $flags & 0200 && programOf($pid) =~ m{/sed$};
      end(about('writes', $path)) unless $file && $name eq '/dev/null';
      sysopen my $output, '/dev/null', $flags & 3;
      $give->($output);
      next;
    }
    $fail->($!), next if !$file;
    my $mode = (stat $file)[2];
    my $type = $mode & 0170000;
    $fail->($error{loop}), next if $type == 0120000;
    my $isOpen = isOpen($name, $pid, $file, $mode, $path);
    # They look at the variables of all processes, whatever they show.
    $fail->($error{closed}), next
      if !$isOpen
      && $name =~ m{^/proc/}
      && contentOf("/proc/$pid/cmdline") =~
      m{^([^\0]*/)?(ps|top|pgrep|pidof|pstree|w|perl(\0-w)?\0\S*/needrestart)\0};
    # To open anything but a file may have effects.
    end("reads $name") if !$isOpen && $type != 0100000;
    # Closed to the user, too: that is an ordinary answer.
    sysopen my $opened, '/proc/self/fd/' . fileno $file, 04000 or $fail->($!), next;
    # What it would do next may count for more, such as where a copy would go: so that one gets a file that
    # can't be read.
    if (!$isOpen) {
      my $about = about('reads', $path, programOf($pid)) =~ s{^reads (/.*)/\.git/HEAD$}{uses $1}r;
      end($about) if $about =~ / for others /;
      # The user's settings git and npm read first, whatever they are about to do.
      $closed = [time, $about, $path =~ m{/\.(gitconfig|config/git/config)$}] if !$closed || $closed->[2];
      programOf($pid) =~ m{/(cp|mv|install|sed)$} && sysopen $opened, '/proc/self/fd/' . fileno $file, 3
        or open $opened, '<', '/dev/null';
    }
    $last{$pid} = $path;
    $give->($opened);
  } elsif ($call eq 'execve') {
    my ($file, $name) = find($path, 0);
    # Elsewhere it may be another program than the one that would run outside.
    my ($program) = $path =~ m{([^/]+)$};
    my ($usual) = grep { -x } map { "$_/$program" } split /:/, $ENV{PATH};
    my $isUsual = $file && $usual && $program =~ $services && (stat $usual)[1] == (stat $file)[1];
    my @words = $line && $isUsual ? wordsAt($pid, $given[1]) : ();
    my @variables = @words ? wordsAt($pid, $given[2]) : ();
    # The program outside doesn't get these, and would answer for another place.
    if (@variables && length "@words" < 1900 && isPlain(@variables)) {
      end('starts too many programs') if keys %outside > 20;
      my @files = map { takeFile($pid, $_) // \*STDIN } 0 .. 2;
      my ($folder) = map { /^PWD=(.*)/s } @variables;
      my @rest = @words[1 .. $#words];
      report('? ', unpack 'H*', join "\0", $program, @rest);
      my ($answer, $script) = (<$line> // (finish(), exit 143)) =~ /^(\w+) (\w*)/;
      $script = pack 'H*', $script;
      my ($said, $text, @command) = ('', '', '/bin/sh', '-c', $script);
      shift @rest if $program eq 'sudo' && @rest && $rest[0] eq '-n';
      end($script) if $answer eq 'end';
      $trusted{ join "\0", @words, '' } = 1 if $answer eq 'trust';

      if ($answer eq 'look' && $program eq 'sudo' && @rest && $rest[0] !~ /^-/) {
        ($said, my $outer) = fileOf('');
        my $words = unpack 'H*', join ' ', 'env', map { "'" . s/'/'\\''/gr . "'" } @rest;
        ($text, $script) = fileOf(
          "my (\$token, \$source, \$outer, \$command) = ('', '', '$outer', pack 'H*', '$words');\n$source");
        @command = ('sudo', '-n', '/usr/bin/perl', $script);
        $answer = 'run';
      }
      if ($answer eq 'run') {
        $outside{ runOutside($pid, $folder, \@files, @command) } =
          [$id, $pid, $given[0], $said, $text, $program];
        next;
      }
    }
    # What a project's settings name would read with its rights.
    end("starts $name") if $file && isTrusted($pid) && $name !~ m{/git$};
    # It would need the rights of others, or is no program of the system. The interpreter of a script the
    # kernel opens by itself.
    my $isForeign = sub {
      $_[0] !~ m{^/(usr|s?bin|lib\w*|etc/(needrestart|update-motd\.d))/}
        || (stat $_[0])[4]
        || about('starts', $_[0]) =~ / for others /;
    };
    end(about('starts', $path)) if $file && $isForeign->($name);
    end("acts as another user: $name") if $file && (stat $file)[2] & 06000;
    end("looks into all programs: $name") if $file && $name =~ m{/(lsof|fuser|pwdx)$};
    if ($file && -f $file && open my $text, '<', '/proc/self/fd/' . fileno $file) {
      read $text, my $start, 200;
      end(about('starts', $path)) if $start =~ /^#!\s*(\S+)/ && $isForeign->((find($1, 0))[1] // $name);
    }
    $goOn->();
  } elsif ($call =~ /^readlink/) {
    $goOn->(), next if $path !~ m{^/proc/(\d+)/(exe|cwd|root|fd/|task/)} || sessionOf($1) == $shell;
    # Which files other processes have open the kernel tells only outside.
    my $target = readlink $path // ($fail->($!), next);
    reply($id, memoryOf($pid, $given[$at + 1], 0, substr $target, 0, $given[$at + 2]), 0, 0);
  } elsif ($call =~ /^(clone|v?fork)$/) {
    # A server has only so many.
    end('starts too many programs') if !(++$forks % 50) && 200 < map { glob "/proc/$_/task/*" } processes();
    end('unshare') if $call eq 'clone' && $given[0] & 0x7E020000;
    $goOn->();
  } elsif ($call =~ /kill$/) {
    my $to = unpack 'l', pack 'L', $given[0] & 0xffffffff;
    # Whether it is there, and the user's own
    $fail->(kill(0, $to) ? 0 : $!), next if $call eq 'kill' && !($given[1] && kill 0, $to);
    end('signals ' . (programOf(abs $to) || contentOf('/proc/' . abs($to) . '/comm') =~ s/\n//r) . " ($to)")
      unless $to == 0 || sessionOf(abs $to) == $shell;
    $goOn->();
  } elsif ($call eq 'socket') {
    # By these the kernel tells of networks and devices. Only the network's administrator could change
    # something, and may want to.
    end('changes networks')
      if $given[0] == 16
      && contentOf("/proc/$pid/cmdline") =~ $changesNetworks;
    $goOn->(), next if $given[0] == 16 && $given[2] =~ /^(0|4|15)$/;
    # The kernel's log of changes to users and clocks. Not every kernel has it, so "lastlog" goes on without.
    $fail->($error{noProtocol}), next
      if $given[0] == 16 && $given[2] == 9 && programOf($pid) !~ m{/audit\w+$};
    # The first two are a firewall's rules.
    end($given[2] =~ /^(12|255)$/ ? 'changes networks' : 'uses the network') if $given[0] != 1;
    open my $nothing, '<', '/dev/null';
    $give->($nothing);
  } elsif ($call eq 'bind') {
    # Done from here, so that it stays this address.
    my $address = memoryOf($pid, $given[1], 12);
    end('bind') if $given[2] != 12 || unpack('S', $address) != 16;
    my $socket = takeFile($pid, $given[0]) // ($fail->($error{badFile}), next);
    $fail->(syscall($system{bind}, fileno $socket, $address, 12) ? $! : 0);
  } elsif ($call eq 'connect') {
    my ($service) = memoryOf($pid, $given[1], 110) =~ /^..([^\0]*)/s;
    # They only tell names of users.
    end("reaches $service") unless $service =~ m{nscd|userdb|/sss/pipes/nss$|winbindd|nslcd};
    $fail->($error{missing});
  } elsif ($> && $call =~ /^set(re|res)?[ug]id$/) {
    # BusyBox takes the user's own rights, and no others are to be had.
    $goOn->();
  } elsif ($call =~ /^mkdir/ && $path =~ m{/\.(config|step)\b} && programOf($pid) =~ m{/(top|caddy)$}) {
    # They go on without a folder for their settings.
    $fail->($error{closed});
  } else {
    # These change a link itself.
    my $flags = $call =~ /link|name|^l/ || $call eq 'fchownat' && $given[4] ? $noFollow : 0;
    my $about =
        defined $path ? about('changes', $path, undef, $flags)
      : $call =~ / / ? $call
      : "changes the system: $call";
    # It is there already.
    $call =~ /^mkdir/ && find($path, 0) && $about !~ / for others / ? $fail->($error{exists}) : end($about);
  }
}
