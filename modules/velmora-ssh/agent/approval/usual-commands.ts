/**
 * What anybody types who looks after servers. Its words tell a server nothing, so `hearsay.ts` doesn't count them. Their
 * order makes no difference, nor whether a line would run.
 */
export const usualCommands = String.raw`
uptime; free -h; free -m; df -h /; df -i; nproc; lscpu; uname -a; uname -r; hostname -f; hostnamectl; timedatectl; date; id; whoami
last -n 10; lastb; last reboot; who -b; cat /etc/os-release /etc/hosts /etc/fstab /etc/resolv.conf /etc/crontab /proc/meminfo
ls -la /var/log; ls -lah; ls -lh; ls -ld; ls -lt; ls -R /opt /srv /home /root /tmp /mnt /media /boot /usr/local/bin /usr/share /var/www/html
ls /etc/cron.d /etc/cron.daily /etc/systemd/system /etc/apt/sources.list.d /etc/default /etc/sudoers.d /var/lib /var/cache /var/run /var/backups
du -sh /var/*; du -xh --max-depth=1 --time-style=full-iso 2>/dev/null | sort -rh | head -20; lsblk -f; lsblk -o NAME,SIZE,TYPE,MOUNTPOINT,MODEL,FSTYPE
find / -xdev -type f -type d -size +100M -size +1G -mtime -1 -mtime +7 -mmin -60 -name "*.log" -iname -maxdepth 2 -printf -exec ls -lh {} + -o -not -path
ps aux --sort=-%cpu | head -15; ps aux --sort=-%mem | grep -v grep; ps -ef --forest; ps -eo pid,ppid,user,stat,lstart,etime,rss,comm,cmd,args --no-headers
top -bn1 | head -30; pgrep -af; pidof; vmstat 1 5; iostat -x -xz 1 3; mpstat; sar; swapon --show; lsof -i -P -nP; mount; findmnt; lspci; dmesg -T --level=err,warn
systemctl status nginx.service --no-pager -l --full; systemctl --failed; systemctl is-active; systemctl is-enabled; systemctl cat; systemctl show -p --property
systemctl list-units --type=service --state=running --state=failed --no-legend --plain; systemctl list-timers --all; systemctl list-unit-files; service ssh
journalctl -u nginx -n 50 --no-pager; journalctl -p err -b -k --since "1 hour ago" --since today --until yesterday "24 hours ago" "7 days" "30 min ago" -o short -r
tail -n 100 /var/log/syslog /var/log/messages /var/log/auth.log /var/log/kern.log /var/log/nginx/error.log access.log.1 /var/log/dpkg.log /var/log/apt/history.log
grep -i -n -E -c -r -rn -iE -nE -vE -A 5 -B 5 -C 3 -m 10 -l -o -h -q "error|Error|ERROR|warn|warning|WARN|fail|failed|Failed|failure|timeout|timed out|refused|denied"
"killed process|Killed|out of memory|oom|OOM|panic|fatal|FATAL|exception|Exception|critical|crit|emerg|alert|invalid|Invalid|Accepted|password|publickey|session"
awk '{print $1, $2, $3, $4, $5, $6, $7, $8, $9, $NF}' awk -F: 'NR>1' printf "%s %d %-20s\n"; sum+=; count++; END | sort -n -r -u -k2 -t | uniq -c | sort -rn | head -5
sed -n '1,50p'; cut -d: -f1 -c1-80; wc -l; tr -d ' ' -s; xargs -r -I; column -t; head -3; head -50; head -100; tail -5; tail -20; tail -30; tail -40; tail -n +1; rev; nl; tee
ss -tlnp; ss -tln; ss -tulpn; ss -tulnp; ss -tn; ss -tnp; ss -s; netstat -tulpn; netstat -an; ip a; ip -br addr; ip addr show; ip route; ip link; ip neigh; nmcli; ethtool
ping -c 3 -W 2; dig +short; host; nslookup; traceroute; nc -zv -w 3 localhost; getent hosts passwd group; curl -s -S -I -L -k -f -m 5 --max-time 10 -sI -sS -sSf -sSI -o /dev/null
-w "%{http_code} %{time_total}\n" http://localhost:80 https://localhost:443 http://127.0.0.1:8080/health /healthz /status /metrics /api /ping; 22 25 53 3000 3306 5432 6379 8000 8443 9000
docker ps -a --format 'table {{.Names}}\t{{.Status}}\t{{.Image}}\t{{.Ports}}\t{{.Size}}'; docker stats --no-stream; docker logs --tail 100 --since 1h --timestamps; docker images
docker inspect -f '{{.State.Status}} {{.State.ExitCode}} {{.State.OOMKilled}} {{.State.Error}} {{.RestartCount}} {{.State.Health}} {{.Mounts}} {{json .NetworkSettings}} {{.Name}}'
docker compose ps; docker compose logs; docker compose config; docker system df; docker network ls; docker volume ls; docker info; docker version; docker top; kubectl get pods nodes
apt list --upgradable; apt-get -s upgrade; apt-cache policy; dpkg -l; dpkg -S; rpm -qa; dnf check-update; yum list installed; snap list; needrestart; which command -v type; pip list; npm ls
nginx -v; nginx -t; nginx -T; apache2ctl -S; php -v; php -m; php-fpm8.2; node -v; python3 --version; java -version; mysql --version; psql --version; openssl version; redis-cli ping info
cat /etc/nginx/nginx.conf /etc/nginx/sites-enabled/default /etc/nginx/sites-available /etc/nginx/conf.d; grep -E "server_name|listen|root|proxy_pass|ssl_certificate|upstream|location|include"
"client_max_body_size|worker_connections|worker_processes|keepalive_timeout|proxy_read_timeout|limit_req|max_children|memory_limit|max_execution_time|upload_max_filesize|pm" www pool
grep -E "^(PermitRootLogin|PasswordAuthentication|PubkeyAuthentication|AllowUsers|AllowGroups|Port|ListenAddress|MaxAuthTries)" /etc/ssh/sshd_config sshd_config.d sshd -T authorized_keys
cat /etc/postgresql/15/main/postgresql.conf pg_hba.conf /etc/mysql/my.cnf mysqld.cnf mariadb.conf.d /etc/redis/redis.conf; "listen_addresses|max_connections|shared_buffers|bind|maxmemory"
sudo -u postgres psql -c -l -At "SELECT * FROM WHERE AND ORDER BY DESC LIMIT COUNT AS select from where order by desc limit count"; mysql -e "SHOW PROCESSLIST"; duration slow query deadlock checkpoint
sudo ufw status verbose numbered; sudo iptables -L -n -v -S INPUT FORWARD OUTPUT; sudo nft list ruleset; sudo fail2ban-client status sshd; crontab -l -u root; sudo -l; loginctl; chage
sudo certbot certificates; openssl x509 -noout -dates -enddate -subject -issuer -text -in /etc/letsencrypt/live/fullchain.pem cert.pem /etc/ssl/certs server.crt; openssl s_client -connect -servername
"Certificate Name|Expiry Date|Domains|notAfter"; git -C /srv/app status -s -sb --short; git log --oneline -1 -5 -10 --format='%h %an %ar %ad %s' --date=iso; git branch -a; git remote -v; git diff --stat; git rev-parse HEAD
md5sum; sha256sum; stat; file; test -f -d -e; [ -f /var/run/reboot-required ] && echo yes || echo no; if then else fi; for f in do done; while read -r line; case esac; true; false; exit 0; cd; pwd; env; time; timeout 10
echo "=== CPU load ==="; "--- memory ---"; "## disk space usage ##"; "network connections and open ports"; "running services"; "docker containers"; "last logins and users"; "recent errors in the logs"; "updates available"; "uptime and kernel version"
app apps api web shop site sites backend frontend worker workers queue job jobs cron task tasks client server servers main master replica primary backup backups dump data database databases db cache tmp old new current releases shared src public
config conf settings setup test tests prod production staging dev local build dist package.json composer.json docker-compose.yml compose.yaml README.md Makefile requirements.txt index.php index.html nginx.log error_log access_log output.log name names user users host hosts port ports size total used free available
mail mailer smtp mail.log relayhost mynetworks; shutdown; watch; --include --exclude --include=*.js *.yml *.php *.py *.conf; --disk-usage; --list-boots; --filter; autoremove; linux-image; -lhS; -rE; binlog; Replica Running Seconds_Behind
VmRSS VmPeak Threads fd pressure heap leak restart restarts SIGKILL NRestarts MemoryCurrent MemoryMax ActiveEnterTimestamp ExecStart Environment unattended-upgrades Automatic-Reboot
show version clock inventory interfaces interface brief detail description counters ip ipv6 vlan arp mac address-table lldp cdp neighbors environment processes memory cpu device route ospf bgp stp spanning-tree power fan temperature; display
PRETTY_NAME VERSION_ID Mem Swap Tasks Memory Active Loaded inactive active enabled disabled dead masked exited established ESTAB LISTEN TIME_WAIT time zone Time KB MB GB kB 16 32 40 60 64 120 200 255 300 400 404 500 502 503 504 1000 1024 10000
apache2 httpd caddy haproxy traefik varnish mysql mysqld mariadb postgres postgresql pg mongod mongodb redis redis-server memcached rabbitmq elasticsearch prometheus grafana node-exporter php-fpm gunicorn uvicorn celery pm2 supervisor tomcat jenkins gitlab postfix dovecot exim4 bind9 unbound fail2ban ufw firewalld ssh sshd cron crond rsyslog chrony ntp wireguard openvpn tailscale restic borg rsync rclone certbot containerd k3s kubelet
smartctl -a -A -H -i /dev/sda /dev/sdb /dev/sdc /dev/sdd /dev/nvme0n1; Reallocated_Sector_Ct Pending Uncorrectable Temperature Power_On_Hours; mdadm --detail /dev/md0; cat /proc/mdstat; zpool status list; zfs list; btrfs filesystem usage; lvs; vgs; pvs; swapon
kubectl get pods -A -n default -o wide --sort-by=.metadata.creationTimestamp --field-selector; kubectl describe node pod; kubectl logs --tail 50 --previous; kubectl top; kubectl get events deployments services ingress namespaces; crictl ps images; kube-system Running NotReady Pending CrashLoopBackOff Evicted
postconf -n; postqueue -p; mailq; status=(deferred|bounced|sent|rejected); rspamd amavis spamassassin opendkim; doveadm; latest.log plugins version.txt; zcat; zgrep; --last --first --count --all --verbose
echo "=== 系统信息 ==="; echo "--- 内存 ---"; 磁盘 负载 磁盘使用 内存使用 磁盘空间 系统负载 运行时间 进程 端口 监听端口 服务状态 失败的服务 登录记录 登录失败记录 错误日志 最近的错误日志 最大的目录 运行中的容器 容器 网络 防火墙 定时任务 可用更新 系统更新 数据库 证书 内核版本
sh rb gz xz md ts css txt csv sql; up down in out of to on at is it not can no keep view call read repo dir cwd; nat net ipv4 ipv6 pid Pid dry-run
nvidia-smi -q; lspci -vv -k; numactl --hardware; cpupower frequency-info; scaling_governor; chronyc tracking sources; hwclock; composer --version; mysql variables like; smbd winbind sssd realm list; logread; opkg list-installed; ubus; iw dev; tcpdump -ni -c
`;
