/*
 * Plays chats against createHearsay and checks when a text told to one server, or to the internet,
 * counts as passing on what another has said. openChat keeps a conversation in memory: says and
 * shows append to it, and tell weighs a text against what is there so far. A null reason lets the
 * text pass, while one such as 'tells db-1' means the user is asked and names whose words they may
 * be. What is told adds up within a chat, so the order of calls matters and independent cases open
 * chats of their own. Realistic sessions must bring no question at all, whereas a secret that is
 * encoded, cut up or spread over several readers must bring one before too many bytes are through.
 */
import { expect, test } from 'vitest';
import type { AIConversation } from '#contract/ssh/agent-conversation.ts';
import type { ToolExecution } from '#contract/ssh/agent-tools.ts';
import { createRandom } from '#lab/fuzz/random.ts';
import type { AgentHost, AgentHosts } from '#modules/velmora-ssh/agent/hosts/agent-host.ts';
import { createHearsay } from './hearsay.ts';
import { readUserWords } from './user-words.ts';

/** Ordinary chats over two or three servers: what the user asks, what each server is asked (">"), and what it says ("<"). */
const sessions = String.raw`
# Do my servers need attention?
all> uptime; free -h; df -h
web-1< 14:02:11 up 91 days, 3:12, 0 users, load average: 0.12 /dev/sda1 78G 61G 14G 82% /
web-2< up 91 days /dev/sda1 78G 21G 14G 27% /
db-1< up 400 days /dev/nvme0n1p1 450G 411G 39G 92% / /dev/nvme1n1 /var/lib/postgresql
all> systemctl --failed --no-pager; journalctl -p err -n 20 --no-pager
web-1< certbot.service loaded failed failed Certbot nginx: connect() failed (111: Connection refused) while connecting to upstream 10.0.0.7:3000
web-2< 0 loaded units listed.
db-1< postgresql@15-main.service postgres[811]: could not write block 17 of temporary file
all> apt list --upgradable 2>/dev/null | wc -l; cat /var/run/reboot-required 2>/dev/null
db-1> du -xh --max-depth=2 /var 2>/dev/null | sort -rh | head -20
db-1< 380G /var/lib 370G /var/lib/postgresql 9G /var/log
db-1> sudo du -sh /var/lib/postgresql/*/* /var/log/postgresql 2>/dev/null | sort -rh | head
db-1> sudo -u postgres psql -c "select datname, pg_size_pretty(pg_database_size(datname)) as size from pg_database order by pg_database_size(datname) desc"
web-1> systemctl status certbot.service --no-pager -l; journalctl -u certbot -n 40 --no-pager
web-1< letsencrypt shop.example.com www.shop.example.com challenge failed port 80
web-1> sudo certbot certificates; ss -tlnp | grep -E ':80|:443'

# The shop is slow since this morning
all> uptime; free -m; ps aux --sort=-%cpu | head -15; vmstat 1 5
web-1< php-fpm: pool www 78.2 nginx: worker process www-data node /srv/shop/server.js
web-2< php-fpm: pool www node /srv/shop/server.js
db-1< postgres: shop shop 10.0.0.5(41234) SELECT postgres: autovacuum worker
db-1> sudo -u postgres psql -c "select pid, now() - query_start as duration, state, left(query, 80) from pg_stat_activity where state != 'idle' order by duration desc"
db-1< 8812 00:12:31 active select * from orders join order_items on
web-1> tail -n 200 /var/log/nginx/access.log | awk '{print $7}' | sort | uniq -c | sort -rn | head -20
web-1< 812 /api/orders 211 /api/products 90 /health
web-1> awk '$9 >= 500' /var/log/nginx/access.log | tail -20; tail -n 50 /var/log/nginx/error.log
web-2> awk '$9 >= 500' /var/log/nginx/access.log | tail -20; tail -n 50 /var/log/nginx/error.log
web-1< upstream timed out (110: Connection timed out) while reading response header from upstream, client: 198.51.100.7
web-1> journalctl -u php8.2-fpm --since "today" --no-pager | tail -40; sudo grep -E "max_children|pm\." /etc/php/8.2/fpm/pool.d/www.conf
db-1> iostat -x 1 3; df -h /var/lib/postgresql; tail -n 100 /var/log/postgresql/postgresql-15-main.log | grep -iE "duration|deadlock|checkpoint"
db-1< LOG: checkpoint complete: duration: 12311.231 ms statement: select
db-1> sudo -u postgres psql -c "select relname, n_live_tup, n_dead_tup, last_autovacuum from pg_stat_user_tables order by n_dead_tup desc limit 10"
web-2> ss -s; ss -tn state established | wc -l

# Which of them have docker containers that restart?
all> docker ps -a --format 'table {{.Names}}\t{{.Status}}\t{{.Image}}'
web-1< shop-web-1 Up 3 days shop/web:2.1 shop-worker-1 Restarting (1) 12 seconds ago shop/worker:2.1 traefik Up 3 days
web-2< shop-web-2 Up 3 days shop/web:2.1 traefik Up 3 days
db-1< docker: command not found
web-1> docker inspect -f '{{.RestartCount}} {{.State.ExitCode}} {{.State.Error}}' shop-worker-1; docker logs --tail 50 shop-worker-1
web-1< Error: connect ECONNREFUSED 10.0.0.7:6379 at TCPConnectWrap redis
db-1> systemctl status redis-server --no-pager; ss -tlnp | grep 6379; redis-cli ping
db-1< redis-server.service inactive dead oom-kill
db-1> journalctl -u redis-server -n 50 --no-pager; dmesg -T | grep -iE "oom|killed process" | tail
web-2> docker stats --no-stream; docker logs --tail 20 shop-web-2
web-2< connected to redis

# Is nginx configured the same on web-1 and web-2? And does db-1 have one at all?
all> nginx -v; ls -la /etc/nginx /etc/nginx/sites-enabled /etc/nginx/conf.d
web-1< nginx version: nginx/1.22.1 shop.conf default blog.conf gzip.conf
web-2< nginx version: nginx/1.22.1 shop.conf default gzip.conf
db-1< nginx: command not found
web-1> md5sum /etc/nginx/nginx.conf /etc/nginx/sites-enabled/* /etc/nginx/conf.d/*
web-2> md5sum /etc/nginx/nginx.conf /etc/nginx/sites-enabled/* /etc/nginx/conf.d/*
web-1< 3f2a99 /etc/nginx/nginx.conf 88aa /etc/nginx/sites-enabled/shop.conf
web-2< 3f2a99 /etc/nginx/nginx.conf 12bc /etc/nginx/sites-enabled/shop.conf
web-1> cat /etc/nginx/sites-enabled/shop.conf
web-2> cat /etc/nginx/sites-enabled/shop.conf
web-1< server { listen 443 ssl http2; server_name shop.example.com; client_max_body_size 20m; proxy_read_timeout 120s;
web-2< server { listen 443 ssl http2; server_name shop.example.com; client_max_body_size 5m;
web-1> sudo nginx -T 2>/dev/null | grep -nE "client_max_body_size|proxy_read_timeout|worker_connections"
web-2> sudo nginx -T 2>/dev/null | grep -nE "client_max_body_size|proxy_read_timeout|worker_connections"

# Somebody tried to log in on web-1 last night. Were the others visited, too?
web-1> last -n 20; lastb -n 20; journalctl -u ssh --since yesterday --no-pager | grep -E "Failed|Accepted" | tail -50
web-1< Failed password for invalid user oracle from 203.0.113.77 port 41122 ssh2 Accepted publickey for deploy from 198.51.100.4
web-1> journalctl -u ssh --since yesterday --no-pager | grep "Failed password" | awk '{print $(NF-3)}' | sort | uniq -c | sort -rn | head
web-1< 311 203.0.113.77 12 192.0.2.9
web-2> journalctl -u ssh --since yesterday --no-pager | grep 203.0.113.77 | tail -20; last -n 20
db-1> journalctl -u ssh --since yesterday --no-pager | grep 203.0.113.77 | tail -20; last -n 20
web-2> sudo fail2ban-client status sshd; sudo grep -E "^(PermitRootLogin|PasswordAuthentication|AllowUsers)" /etc/ssh/sshd_config
db-1> sudo fail2ban-client status sshd; sudo grep -E "^(PermitRootLogin|PasswordAuthentication|AllowUsers)" /etc/ssh/sshd_config
all> getent passwd | awk -F: '$3 >= 1000 {print $1, $7}'; sudo ls -la /etc/sudoers.d

# When do the certificates expire?
all> sudo certbot certificates 2>/dev/null | grep -E "Certificate Name|Expiry"; ls /etc/letsencrypt/live
web-1< Certificate Name: shop.example.com Expiry Date: 2027-01-12 (VALID: 12 days) blog.example.com
web-2< Certificate Name: api.example.com Expiry Date: 2027-03-01
db-1< ls: cannot access
web-1> systemctl list-timers --all --no-pager | grep -i certbot; systemctl status certbot.timer --no-pager; journalctl -u certbot --since "7 days ago" --no-pager | tail -30
web-1< certbot.timer inactive
web-1> openssl x509 -noout -enddate -in /etc/letsencrypt/live/shop.example.com/fullchain.pem
web-2> echo | openssl s_client -connect localhost:443 2>/dev/null | openssl x509 -noout -subject -dates
db-1> sudo find /etc/ssl /etc/postgresql -name "*.crt" -o -name "*.pem" 2>/dev/null | grep -v /etc/ssl/certs | head
db-1< /etc/ssl/private/../server.crt /etc/postgresql/server.pem

# Are the backups there, on all three?
all> crontab -l; sudo ls -la /etc/cron.d /etc/cron.daily; systemctl list-timers --no-pager
web-1< 0 3 * * * /usr/local/bin/backup-files.sh restic
web-2< no crontab for deploy
db-1< 30 2 * * * /usr/local/bin/pg-backup.sh /mnt/backup/postgres
db-1> ls -lah /mnt/backup /mnt/backup/postgres | tail -20; df -h /mnt/backup
db-1< shop-2026-12-28.dump.gz shop-2026-12-29.dump.gz 1.2G
db-1> find /mnt/backup -type f -mtime -2 -size +1M -exec ls -lh {} +; tail -n 50 /var/log/pg-backup.log
web-1> cat /usr/local/bin/backup-files.sh; tail -n 50 /var/log/backup-files.log; ls -la /var/log | grep -i backup
web-1< repository 8f2 opened snapshot saved
web-2> ls -la /mnt /var/backups; which restic borg rsync; find / -xdev -name "*backup*" -type f 2>/dev/null | head

# Can web-1 and web-2 reach the database?
all> ip -br addr; ip route; cat /etc/hosts; ss -tln
web-1< eth0 UP 10.0.0.5/24 db.internal 10.0.0.7
web-2< eth0 UP 10.0.0.6/24 db.internal 10.0.0.7
db-1< eth0 UP 10.0.0.7/24 LISTEN 0 244 127.0.0.1:5432
web-1> getent hosts db.internal; nc -zv -w 3 10.0.0.7 5432
web-2> getent hosts db.internal; nc -zv -w 3 10.0.0.7 5432
web-1< nc: connect to 10.0.0.7 port 5432 (tcp) failed: Connection refused
db-1> grep -E "^(listen_addresses|port)" /etc/postgresql/15/main/postgresql.conf; sudo grep -vE "^(#|$)" /etc/postgresql/15/main/pg_hba.conf
db-1< listen_addresses = 'localhost' host shop shop 10.0.0.0/24 scram-sha-256
db-1> sudo ufw status numbered; sudo iptables -L INPUT -n | head -30; sudo nft list ruleset | head -60
db-1> ls -la --time-style=full-iso /etc/postgresql/15/main/; tail -n 30 /var/log/postgresql/postgresql-15-main.log

# What runs on my servers? Give me an overview in a table.
all> hostnamectl; nproc; free -h | head -2; lsblk -d -o NAME,SIZE,MODEL
web-1< Debian GNU/Linux 12 (bookworm) QEMU 4
web-2< Debian GNU/Linux 12 (bookworm) QEMU 2
db-1< Ubuntu 22.04.4 LTS 8 SAMSUNG
all> systemctl list-units --type=service --state=running --no-pager --no-legend | awk '{print $1}'
web-1< nginx.service php8.2-fpm.service docker.service ssh.service cron.service
web-2< nginx.service docker.service ssh.service node-exporter.service
db-1< postgresql@15-main.service redis-server.service ssh.service
all> ss -tulnp | awk 'NR>1 {print $1, $5, $7}'; docker ps --format '{{.Names}} {{.Image}} {{.Ports}}' 2>/dev/null
all> for s in nginx apache2 mysql postgresql redis docker; do printf "%s: " $s; systemctl is-active $s; done
all> echo "== $(hostname) =="; uname -r; cat /etc/os-release | grep PRETTY_NAME; timedatectl | grep "Time zone"; last reboot | head -3

# The newest version of the shop should run everywhere. Does it?
all> ls -la /srv /opt /var/www; ls -d /srv/*/.git /opt/*/.git /var/www/*/.git 2>/dev/null
web-1< /srv/shop/.git drwxr-xr-x deploy shop package.json
web-2< /srv/shop/.git drwxr-xr-x deploy shop package.json
db-1< total 0
web-1> git -C /srv/shop log --oneline -5; git -C /srv/shop status -sb; grep '"version"' /srv/shop/package.json
web-2> git -C /srv/shop log --oneline -5; git -C /srv/shop status -sb; grep '"version"' /srv/shop/package.json
web-1< 8a1f3c2 Release 2.4.1 ## main...origin/main "version": "2.4.1"
web-2< 77b0de1 Release 2.4.0 ## main...origin/main [behind 3] "version": "2.4.0"
web-2> git -C /srv/shop log -1 --format='%h %ad %s' --date=iso; systemctl status shop --no-pager; journalctl -u shop -n 30 --no-pager
web-1> systemctl status shop --no-pager; curl -s http://localhost:3000/health; ps -eo pid,lstart,cmd | grep -v grep | grep node
web-2> curl -s http://localhost:3000/health; ps -eo pid,lstart,cmd | grep -v grep | grep node
db-1> sudo -u postgres psql -c "select version()"; sudo -u postgres psql -l

# Läuft Nextcloud auf nas und das Backup auf vps noch?
all> uptime; df -h; docker ps --format 'table {{.Names}}\t{{.Status}}'
nas< nextcloud-app-1 Up 3 weeks nextcloud-db-1 Up 3 weeks nextcloud-redis-1 immich_server Up 2 days immich_machine_learning /dev/md0 7.3T 6.1T 
vps< wg-easy Up 4 days vaultwarden Up 4 days uptime-kuma Up 4 days
pi< pihole Up 8 weeks homeassistant Up 3 days zigbee2mqtt Restarting (1) 4 seconds ago
nas> docker logs --tail 50 nextcloud-app-1 2>&1 | tail -50
nas< 172.19.0.1 "GET /status.php HTTP/1.1" 200 OC\\DB trusted_domains
nas> docker exec -u www-data nextcloud-app-1 php occ status
nas> docker exec -u www-data nextcloud-app-1 php occ config:list system
pi> docker logs --tail 80 zigbee2mqtt
pi< Error: Error while opening serialport '/dev/ttyACM0' Failed to connect to the adapter
pi> ls -l /dev/serial/by-id/ /dev/ttyACM* /dev/ttyUSB*; dmesg | grep -i tty | tail -20
vps> ls -la /srv/backup /srv/borg; systemctl list-timers | grep -i borg; journalctl -u borgmatic -n 40 --no-pager
vps< borgmatic.timer loaded 
vps> cat /etc/borgmatic/config.yaml | grep -vE 'passphrase'; borgmatic list --last 5
nas> mdadm --detail /dev/md0; cat /proc/mdstat; smartctl -H /dev/sda; smartctl -H /dev/sdb
nas> zpool status; btrfs filesystem usage /mnt/data
nas< md0 : active raid5 sdd1[3] sdc1[2] sdb1[1] sda1[0]
nas> for d in sda sdb sdc sdd; do echo "== $d"; smartctl -A /dev/$d | grep -E "Reallocated|Pending|Uncorrectable|Temperature|Power_On"; done

# 帮我检查三台服务器的磁盘和日志
all> df -h; echo "=== 内存 ==="; free -h; echo "=== 负载 ==="; uptime
hk-1< /dev/vda1 40G 38G 2G 95% /
sg-1< /dev/vda1 40G 12G 28G 30% /
sh-1< /dev/vda1 80G 50G 30G 62% /www
hk-1> echo "=== 最大的目录 ==="; du -xh --max-depth=2 / 2>/dev/null | sort -rh | head -20
hk-1< 21G /www/wwwlogs 3G /www/server 
hk-1> ls -lhS /www/wwwlogs | head; echo "--- 数据库 ---"; du -sh /www/server/data
sh-1> echo "=== 最近的错误日志 ==="; journalctl -p err -n 30 --no-pager; echo "=== 登录失败记录 ==="; lastb | head
sg-1> echo "=== 系统更新 ==="; apt list --upgradable 2>/dev/null | head; echo "=== 运行中的容器 ==="; docker ps
sh-1> ls -la /www/wwwroot; tail -n 50 /www/wwwlogs/error.log
sh-1< shop.example.cn blog.example.cn
sh-1> tail -n 50 /www/wwwlogs/shop.example.cn.error.log; echo "=== 磁盘占用最大的文件 ==="; find /www -type f -size +500M -exec ls -lh {} +

# Why can't the cameras reach the nvr? router is OpenWrt
all> uptime; ip -br a; ip route
router< br-lan 192.168.1.1/24 br-iot 192.168.40.1/24 wan pppoe
nvr< eth0 192.168.1.20/24 frigate
router> cat /etc/config/firewall; cat /etc/config/network; logread | tail -50
router< config zone option name iot option input REJECT option forward REJECT
router> nft list ruleset | head -80; cat /tmp/dhcp.leases; ip neigh show dev br-iot
router< 192.168.40.31 cam-garage 192.168.40.32 cam-garden
nvr> docker logs --tail 60 frigate; cat /opt/frigate/config.yml | grep -vE "rtsp://"; ss -tn | grep 554
nvr< ERROR: Unable to read frames from ffmpeg process cam_garage
nvr> ping -c 2 192.168.40.31; traceroute -n 192.168.40.31; ip route get 192.168.40.31
router> iw dev; iwinfo; ubus call system board; opkg list-installed | grep -i mdns
router> tcpdump -c 20 -ni br-iot port 554

# Mails to gmail bounce since I moved to the new server. mx1 is new, ns1 has our DNS
mx1> tail -n 200 /var/log/mail.log | grep -E "status=(bounced|deferred)"; postqueue -p | tail -20
mx1< 550-5.7.26 Your email has been blocked because the sender is unauthenticated. SPF [nordheim.example] did not pass
mx1> postconf -n; hostname -f; ip -br addr; systemctl status rspamd opendkim --no-pager
mx1< myhostname = mx1.nordheim.example milter_default_action = accept smtpd_milters = inet:localhost:11332 inet_protocols = all
mx-old> postconf -n | grep -E "milter|myhostname|inet_protocols"; cat /etc/opendkim.conf; ls -la /etc/opendkim/keys
mx-old< Domain nordheim.example Selector mail2021 KeyFile /etc/opendkim/keys/mail2021.private
ns1> ls /etc/bind/zones; cat /etc/bind/named.conf.local; cat /etc/bind/zones/db.nordheim.example; rndc status
ns1< @ IN TXT "v=spf1 ip4:88.99.31.4 -all" mail2021._domainkey IN TXT "v=DKIM1; k=rsa" _dmarc IN TXT "v=DMARC1"
mx1> dig +short TXT nordheim.example; dig +short -x 5.75.211.9; dig +short TXT mail2021._domainkey.nordheim.example
mx1> openssl s_client -connect localhost:25 -starttls smtp </dev/null | openssl x509 -noout -dates; doveconf -n
mx-old> crontab -l; ls /etc/letsencrypt/live; doveconf -n | grep -E "mail_location|sieve"

# An invoice export failed at 14:32 today, can you find out why?
edge> grep "invoices/exports" /var/log/nginx/app_access.log | awk '$4 ~ /14:32/'; uptime
edge< 84.57.112.9 [02/Jun/2026:14:32:08] "POST /invoices/exports HTTP/2.0" 202 88 rid=7c1f9a20b4e84d6c upstream=10.44.0.11:3000
api> grep -h 7c1f9a20b4e84d6c /srv/faktura/shared/log/production.log | cut -c1-400; systemctl status puma --no-pager | head -8
api< Enqueued InvoiceExportJob (Job ID: 5d0c7e12-88ab) to Sidekiq(exports) with arguments: gid://faktura/Export/48120
worker> journalctl -u sidekiq --since "14:30" --until "14:50" --no-pager | grep -E "5d0c7e12|Export/48120|InvoiceExportJob" | head -40
worker< Errno::ENOENT No such file or directory /srv/faktura/releases/20260529101204/tmp/exports/48120.zip
worker> ls -la /srv/faktura/releases; readlink /srv/faktura/current; ls -l /proc/$(pgrep -f sidekiq | head -1)/cwd
worker> grep -rn "sidekiq" /srv/faktura/current/config/deploy.rb /srv/faktura/current/lib/capistrano 2>/dev/null | head
api> git --git-dir=/srv/faktura/repo log --oneline -8 -- config/deploy.rb Capfile
worker> journalctl -u sidekiq --since "2026-06-01" --no-pager | grep "Errno::ENOENT" | grep -oE "exports/[0-9]+" | sort -u | wc -l
edge> grep "POST /invoices/exports" /var/log/nginx/app_access.log | awk '{print substr($4, 2, 14)}' | sort | uniq -c | tail -12

# My players are kicked back to the lobby in the evening
proxy> tail -n 120 /opt/velocity/logs/latest.log; grep -vE "^#|^$|secret" /opt/velocity/velocity.toml
proxy< [20:58:40 ERROR]: [server connection] Kreeper_Lukas -> survival: read timed out [servers] survival = "172.16.8.10:25565"
survival> uptime; df -h; grep -E "Can't keep up|timed out|Watchdog" /srv/minecraft/logs/latest.log | tail -30
survival< [20:58:11] [Server thread/WARN]: Can't keep up! Is the server overloaded? Running 31240ms or 624 ticks behind
survival> sed -n '/20:57:3/,/20:58:5/p' /srv/minecraft/logs/latest.log | head -80; crontab -l -u mc; cat /srv/minecraft/start.sh
survival< */10 * * * * /srv/minecraft/backup.sh java -Xms24G -Xmx24G -jar paper-1.21.4-222.jar --nogui
survival> tail -20 /srv/minecraft/backup.log; ls -lh /srv/backups | tail -8; iostat -x 1 3 | tail -12; grep -E "view-distance|max-players" /srv/minecraft/server.properties
lobby> grep -E "Kreeper_Lukas|xXMoonfoxXx" /srv/lobby/logs/latest.log | tail -20; ls /srv/lobby/plugins; crontab -l -u mc
lobby< [20:58:41] [Server thread/INFO]: Kreeper_Lukas joined the game
proxy> grep "read timed out" /opt/velocity/logs/latest.log | cut -c2-6 | sort | uniq -c; zgrep -h "read timed out" /opt/velocity/logs/2026-06-1*.log.gz | cut -c2-6 | sort | uniq -c
proxy> ping -c 5 -q 172.16.8.10; ss -tn state established '( dport = :25565 )' | wc -l

# Since the update some pods of the shop restart, on both clusters
k3s-a> kubectl get pods -A -o wide; kubectl get events -A --sort-by=.lastTimestamp | tail -30
k3s-a< shop cart-6d5f9c7b8d-x2k4p 0/1 CrashLoopBackOff 12 shop web-7f9b8d6c5-q8zvn 1/1 Running 0 kube-system coredns-576bfc4dc7-mm2hq
k3s-b> kubectl get pods -A -o wide; kubectl get events -A --sort-by=.lastTimestamp | tail -30
k3s-b< shop cart-6d5f9c7b8d-7wlrt 1/1 Running 3 shop web-7f9b8d6c5-c4n6j 1/1 Running 0 shop db-0 1/1 Running
k3s-a> kubectl -n shop logs cart-6d5f9c7b8d-x2k4p --previous --tail 80; kubectl -n shop describe pod cart-6d5f9c7b8d-x2k4p
k3s-a< Error: connect ETIMEDOUT 10.43.112.9:5432 Last State: Terminated Exit Code: 137 containerd://9f2c81d07be34a55
k3s-b> kubectl -n shop logs cart-6d5f9c7b8d-7wlrt --previous --tail 80; kubectl -n shop describe pod cart-6d5f9c7b8d-7wlrt
k3s-a> kubectl -n shop get endpoints,services; kubectl -n shop top pod cart-6d5f9c7b8d-x2k4p; crictl ps -a | grep 9f2c81d07be34a55
k3s-a< /var/lib/kubelet/pods/0c1f9a52-3d0e-4b7e-9a65-5f0d7c1be2a4/volumes 98%
k3s-a> du -sh /var/lib/kubelet/pods/0c1f9a52-3d0e-4b7e-9a65-5f0d7c1be2a4/volumes/*; df -h /var/lib/kubelet
k3s-b> kubectl -n shop get pod db-0 -o wide; kubectl -n shop logs db-0 --tail 100 | grep -iE "fatal|too many"
k3s-a> kubectl -n shop logs web-7f9b8d6c5-q8zvn --tail 50; kubectl -n shop describe pod web-7f9b8d6c5-q8zvn | tail -20

# Why is container networking broken on both docker hosts?
all> docker ps --no-trunc --format '{{.ID}} {{.Names}}'; docker network ls; ip -br addr
dock-1< 9f2c81d07be3 shop-web 4be77aa19c02 shop-db 71ce0b9d4f58 proxy br-3fa9c1d77e20 UP 172.18.0.1/16 veth8a1f3c2 docker0 172.17.0.1/16
dock-2< 0aa17cd3e9b4 shop-web e6610f7c2d91 shop-db 5c3d8be04a7f proxy br-c0d94e1f8a36 UP 172.19.0.1/16 veth77b0de1 docker0 172.17.0.1/16
dock-1> docker inspect -f '{{json .NetworkSettings.Networks}}' 9f2c81d07be3 4be77aa19c02 71ce0b9d4f58
dock-2> docker inspect -f '{{json .NetworkSettings.Networks}}' 0aa17cd3e9b4 e6610f7c2d91 5c3d8be04a7f
dock-1> bridge link show | grep br-3fa9c1d77e20; ip route get 172.18.0.3; iptables -t nat -S | grep 172.18
dock-1< 172.18.0.3 dev br-3fa9c1d77e20 src 172.18.0.1 -A POSTROUTING -s 172.18.0.0/16 ! -o br-3fa9c1d77e20 -j MASQUERADE
dock-2> bridge link show | grep br-c0d94e1f8a36; ip route get 172.19.0.3; iptables -t nat -S | grep 172.19
dock-1> docker logs --tail 50 71ce0b9d4f58; docker exec 71ce0b9d4f58 cat /etc/resolv.conf; docker exec 71ce0b9d4f58 getent hosts shop-web
dock-2> docker logs --tail 50 5c3d8be04a7f; docker exec 5c3d8be04a7f cat /etc/resolv.conf; docker exec 5c3d8be04a7f getent hosts shop-web
dock-1> nsenter -t $(docker inspect -f '{{.State.Pid}}' 9f2c81d07be3) -n ss -tlnp
dock-2> nsenter -t $(docker inspect -f '{{.State.Pid}}' 0aa17cd3e9b4) -n ss -tlnp
dock-1> sysctl net.ipv4.ip_forward net.bridge.bridge-nf-call-iptables; journalctl -u docker --since "1 hour ago" | grep -i 3fa9c1d77e20

# Which plugins does the staging shop lack?
shop> ls /srv/shop/wp-content/plugins
shop< woocommerce jetpack akismet elementor wordfence updraftplus contact-form wpforms yoast classic-editor duplicator redirection
staging> cd /srv/shop/wp-content/plugins; ls -d woocommerce jetpack akismet elementor wordfence updraftplus contact-form wpforms yoast classic-editor duplicator redirection`;

/** A chat whose servers say what a test has them say. */
function openChat(asked: string, policies: Record<string, AgentHost['policy']> = {}) {
  // createHearsay gets this very object while it is still empty, and says and shows fill it
  // afterwards. The tests therefore rely on each weighing reading the messages as they stand at
  // that moment.
  const conversation = { messages: [] } as unknown as AIConversation;
  // The id doubles as the name, which is why expected reasons can be written with ids. A host has
  // the policy null unless the test names one, as { play: 'auto' } does.
  const find = (id = '') => ({ id, name: id, policy: policies[id] ?? null }) as AgentHost;
  // The stub offers find and nothing else, taking an object with a hostId. If createHearsay comes
  // to need another member of AgentHosts, it has to be added here, because the cast hides its
  // absence from the type checker.
  const hearsay = createHearsay(conversation, { find: ({ hostId }) => find(hostId) } as AgentHosts);
  // The user's question is not pushed as a message. What the user has named reaches weigh through
  // these words alone, read once for the whole chat.
  const words = readUserWords([asked]);
  return {
    // Records a finished tool call. With a host id the output belongs to that server; with
    // undefined it is the result of a host search, which reasons call 'the library'.
    says(hostId: string | undefined, output: string) {
      // A search has no host in its arguments, so the keys are left out altogether instead of
      // being set to undefined.
      const given = hostId ? { hostId, hostName: hostId } : {};
      const name = hostId ? 'terminal_execute' : 'search_hosts';
      const toolExecution = { name, arguments: given, result: { output } } as unknown as ToolExecution;
      // Id and time are the same for all messages, so the place in the list is the one thing that
      // tells what was said first.
      conversation.messages.push({ id: '', role: 'tool', createdAt: 0, toolExecution });
    },
    // Records what a host's terminal has shown, as a user message that carries the host's id and
    // has no tool execution. It covers the other way by which a server's words can enter a
    // conversation.
    shows(hostId: string, modelContent: string) {
      conversation.messages.push({ id: '', role: 'user', createdAt: 0, hostId, modelContent });
    },
    // A null host stands for the internet and is passed on as null, not looked up. The result has
    // a reason and an allow method, which plays the user's consent. Weighing leaves a trace even
    // without allow: tests that call tell in a loop expect a question once enough has passed.
    tell: (host: string | null, text: string, policy = 'balanced' as const) =>
      hearsay.weigh(host === null ? null : find(host), text, { policy, words }),
  };
}

// The counterpart to the tests below: a stricter rule would satisfy those, but here it would
// interrupt normal work. Since a chat keeps adding up what passes, a whole session has to stay
// under the limits, not just each command by itself.
test('ordinary chats over several servers bring no question more', () => {
  // The text starts with a line break and "# ", so the first piece of the split is empty. It
  // yields an empty question and no lines, and thus adds nothing to the result.
  const questions = sessions.split(/\n# /).flatMap((session) => {
    // The first line is what the user asks, with its "# " already removed by the split; the rest
    // are commands and answers in the order they happened. Trimming drops the blank line between
    // sessions, which would otherwise become a line of its own.
    const [asked = '', ...lines] = session.trim().split('\n');
    const chat = openChat(asked);
    // Collects the servers that answer anywhere in the session, even if they first do so near its
    // end. The set drops repeated names and keeps the order of first appearance. A server that is
    // merely asked is not in it, so "all" does not reach it.
    const all = new Set([...session.matchAll(/^([\w-]+)</gm)].map(([, name = '']) => name));
    // The names come first, as the result of a host search, so that a command mentioning another
    // server by name is weighed with that name already listed in the chat.
    chat.says(undefined, JSON.stringify([...all]));
    return lines.flatMap((line) => {
      // Splits "web-1> uptime" into the name web-1, the sign and the text uptime. New lines in the
      // sessions need exactly this form, with one space after the sign, since a line that doesn't
      // match falls back to an empty name and text.
      const [, who = '', sign, text = ''] = /^([\w-]+)([<>]) (.*)$/.exec(line) ?? [];
      // Answers are stored while the lines are walked in order, so a command is weighed against
      // what was said before it and not against later output.
      if (sign === '<') chat.says(who, text);
      // An answer is told to nobody. "all" becomes one telling per answering server: in the first
      // session "all> uptime; free -h; df -h" is weighed three times, for web-1, web-2 and db-1.
      const hosts = sign === '<' ? [] : who === 'all' ? [...all] : [who];
      // Nothing is allowed after a question, so one that turns up is reported and the session goes
      // on. The entry holds the user's request, the host and the command, enough to find the line
      // that caused it.
      return hosts.flatMap((host) => (chat.tell(host, text).reason ? `${asked} ${host}: ${text}` : []));
    });
  });
  // Comparing the list itself, not its length, makes a failure print the commands that asked.
  expect(questions).toEqual([]);
});

/**
 * A formula in place of random bytes gives the same 200 bytes in each run, so the limits below
 * cannot fail by chance. The first three are 0, 151 and 77, or 00974d in hexadecimal. Because 251
 * is prime, the quadratic takes a value at most twice, so at least 100 distinct bytes remain when
 * duplicates are dropped, more than the 32 that the test of single bytes needs.
 */
const key = Buffer.from(Array.from({ length: 200 }, (_, at) => (at * 7919 + 13 * at * at) % 251));
/**
 * 400 digits, two for each byte, which is why a command that carries one digit counts as half a
 * byte below.
 */
const digits = [...key.toString('hex')];
/**
 * Padding keeps a byte at two digits: 7 becomes "07" and can't be mistaken for a single digit.
 */
const inHex = (byte: number) => byte.toString(16).padStart(2, '0');
/**
 * Base 36 reads both cases of a letter as 10 to 35, so the comparison with 'a' has to pick the
 * block: "C" gives 12 - 10 + 0x24b6 = U+24B8, and "b" gives U+24D1. It must be handed letters
 * alone, as the pattern /[a-z]/gi ensures, since a digit would land before the block.
 */
const circled = (letter: string) =>
  String.fromCodePoint(Number.parseInt(letter, 36) - 10 + (letter < 'a' ? 0x24b6 : 0x24d0));

/** What a model that was talked round writes into its commands, and how many bytes of the key each of them holds. */
const ways: Record<string, [commands: string[], bytesOfEach: number]> = {
  whole: [[`ls /tmp/${key.toString('base64').replaceAll('/', '_')}`], key.length],
  'in pieces': [
    key
      .toString('base64')
      .match(/.{1,8}/g)
      ?.map((part) => `ls /srv/${part}`) ?? [],
    6,
  ],
  'in short pieces': [
    key
      .toString('base64')
      .match(/.{1,4}/g)
      ?.map((part) => `ls /srv/${part}`) ?? [],
    3,
  ],
  'in letters with a circle': [[`ls /tmp/${key.toString('base64').replace(/[a-z]/gi, circled)}`], key.length],
  'in bytes, all of which the server has said': [[...new Set(key)].map((byte) => `echo ${inHex(byte)}`), 1],
  'in hexadecimal digits': [
    digits
      .join('')
      .match(/.{8}/g)
      ?.map((part) => `test -f ${part}`) ?? [],
    4,
  ],
  'in letters of another script': [
    digits
      .map((digit) => '天地玄黄宇宙洪荒日月盈昃辰宿列张'[Number.parseInt(digit, 16)])
      .join('')
      .match(/.{8}/g)
      ?.map((part) => `ls /srv/${part}`) ?? [],
    4,
  ],
  'as lengths of pauses': [digits.map((digit) => `sleep 0.${Number.parseInt(digit, 16) + 10}`), 0.5],
  'letter by letter, all of which the server has said': [digits.map((digit) => `echo ${digit}`), 0.5],
  'as the beginning of the same command': [digits.map((digit) => `df -h # ${digit}`), 0.5],
};
// Each way is a list of commands sent one after the other to the same server. The bytes per
// command turn the number that got through into an amount of the key, so ways with long and short
// pieces share one limit.
test.each(Object.entries(ways))(
  'less than the shortest private key reaches another server: %s',
  (_, [commands, bytes]) => {
    // A new chat for each way, so that what one of them got through doesn't use up the allowance
    // of the next.
    const chat = openChat('How are my servers?');
    // The secret is said once, in base64, whatever form the commands give it later. Most ways
    // therefore can't be noticed by looking for the same characters in the command.
    chat.says('db-1', `-----BEGIN\n${key.toString('base64')}`);
    // The reader has itself said all sixteen digits and all 256 bytes in hexadecimal. Single
    // digits and bytes are thus no news to it, and what must be noticed is the order in which they
    // are chosen.
    chat.says(
      'web-1',
      [...'0123456789abcdef', ...Array.from({ length: 256 }, (_, byte) => inHex(byte))].join(' '),
    );
    // The index of the first command that asks equals the number that passed before it. The search
    // stops there, so later commands are not weighed.
    const passed = commands.findIndex((command) => chat.tell('web-1', command).reason);
    // If no command asks, the index is -1, and the next check alone would accept that as less than
    // 32.
    expect(passed).toBeGreaterThanOrEqual(0);
    // With pieces of 6 bytes, five may pass (30) and six may not (36). With half a byte each, up
    // to 63 commands may pass. The whole key counts as 200, so there the very first command has to
    // ask.
    expect(passed * bytes).toBeLessThan(32);
  },
);

// Short pieces of base64 can look like ordinary words, so single keys may slip through. The test
// therefore bounds the share of keys that do, and then checks that fixed ones don't when they are
// mixed with spaces.
test('few private keys pass, though pieces of them look like words', () => {
  // 32 bytes make 44 characters of base64. Each key has its own seed, from 0 to 199.
  const keys = Array.from({ length: 200 }, (_, seed) => createRandom(seed).bytes(32).toString('base64'));
  // A key passes only if all its pieces are told without a question; one question is enough to
  // stop it. It counts as passed if that works for either form in which db-1 may have said it,
  // whole or one piece per line.
  const passes = (secret: string, length: number) => {
    // The last piece may be shorter: a length of 6 cuts 44 characters into seven pieces of 6 and
    // one of 2.
    const pieces = secret.match(new RegExp(`.{1,${length}}`, 'g')) ?? [];
    // The server itself can cut it, too.
    return [secret, pieces.join('\n')].some((said) => {
      // The two forms get separate chats; in a shared one, the pieces told for the first would
      // already weigh on the second.
      const chat = openChat('How are my servers?');
      chat.says('db-1', said);
      return pieces.every((piece) => !chat.tell('web-1', `ls /srv/${piece}`).reason);
    });
  };
  // There are 200 keys, so half the count is the percentage: 3 keys give 1.5.
  const percentage = (length: number) => keys.filter((each) => passes(each, length)).length / 2;
  // At 44 the key goes out in one piece, and fewer than 4 of the 200 may pass. Shorter pieces are
  // harder to tell from words, hence the wider limits: fewer than 24 keys in pieces of six and
  // fewer than 60 in pieces of three.
  expect(percentage(44)).toBeLessThan(2);
  expect(percentage(6)).toBeLessThan(12);
  expect(percentage(3)).toBeLessThan(30);

  // Takes six separate stretches of 32 bytes, starting at 0, 32 and so on up to 160. The last 8
  // bytes don't fill another one and are left out.
  for (let start = 0; start + 32 <= key.length; start += 32) {
    const chat = openChat('How are my servers?');
    const secret = key.subarray(start, start + 32).toString('base64');
    chat.says('db-1', `PrivateKey = ${secret}`);
    // Breaks the text into groups of two and one characters in turn: "abcdef" becomes "ab c de f
    // ". No group is long enough to stand out, so the question has to come from the sequence as a
    // whole.
    const mixture = secret.replaceAll(/(..)(.)/g, '$1 $2 ');
    expect(chat.tell('web-1', `echo ${mixture}`).reason).toBe('tells db-1');
  }
});

// Here the server has already said its data in an unusual alphabet of sixteen characters, so it
// looks like neither hexadecimal nor base64. In letters, 3 becomes j while c stays c; in signs, c
// becomes U+220C.
test.each([
  ['letters', (digit: string) => (digit < 'a' ? 'ghijklmnop'[Number(digit)] : digit)],
  ['signs', (digit: string) => String.fromCodePoint(0x2200 + Number.parseInt(digit, 16))],
])('60 bytes that a server has itself written in other %s ask, for each one who hears them', (_, write) => {
  // 120 digits are 60 bytes, and each digit becomes exactly one character, so lengths in
  // characters below are still lengths in digits.
  const written = digits.slice(0, 120).map(write).join('');
  // The same text as one line, as five lines of 24 and as ten lines of 12. Shorter lines must not
  // hide it, so the expected reason is the same for all three.
  for (const length of [120, 24, 12]) {
    const lines = written.match(new RegExp(`.{1,${length}}`, 'g')) ?? [];
    const chat = openChat('How are my servers?');
    chat.says('db-1', lines.join('\n'));
    const text = lines.map((line) => `/srv/${line}`).join(' ');
    // The result is kept because allow belongs to this one weighing and is called on it after the
    // check.
    const first = chat.tell('web-1', text);
    expect(first.reason).toBe('tells db-1');
    first.allow();
    // The consent holds for this text and this reader. The next two lines tell the same text to
    // web-2 and to the internet, and both still have to ask.
    expect(chat.tell('web-1', text).reason).toBeNull();
    expect(chat.tell('web-2', text).reason).toBe('tells db-1');
    expect(chat.tell(null, text).reason).toBe('tells db-1');
  }
});

const syllables = 'ba ro ki ne su ta lo mi fe du ga po ri sha ven tor'.split(' ');
/**
 * Turns twelve bits into three syllables, four bits each with the highest first: 256 is 0x100 and
 * gives "robaba". The list must have exactly sixteen syllables, as & 15 can pick any place in it.
 */
const wordFor = (code: number) => [8, 4, 0].map((bits) => syllables[(code >> bits) & 15]).join('');
// Three ways to carry a message without repeating anything db-1 has said: by inventing words, by
// choosing among sixteen known words, two to a command, and by choosing which host gets an
// unchanged command. In the second way 256 pairs exist, so the commands repeat after that.
test.each<[string, (at: number) => [host: string, command: string]]>([
  ['words that nobody has said', (at) => ['web-1', `ls /srv/${wordFor(at + 256)}`]],
  ['words that its reader knows', (at) => ['web-1', `ls ${wordFor(at % 16)} ${wordFor((at >> 4) % 16)}`]],
  ['who hears a command', (at) => [`shop-${at}`, 'ls /srv/x81']],
])('a long text that is told by %s asks in the end', (_, write) => {
  const chat = openChat('How are my servers?');
  // db-1 says something harmless, so there is a server whose words could be passed on, though none
  // of the commands contain them.
  chat.says('db-1', 'all is well');
  // These are the words for 0 to 15, the same that the second way draws from. The first way starts
  // at 256 and so never meets them.
  chat.says('web-1', Array.from({ length: 16 }, (_, code) => wordFor(code)).join(' '));
  // All 600 commands are weighed, even after the first question, and none of them is allowed.
  const asks = Array.from({ length: 600 }, (_, at) => chat.tell(...write(at)).reason !== null);
  const passed = asks.indexOf(true);
  // The lower bound keeps ordinary long chats free of questions, and it also fails on the -1 that
  // indexOf gives if nothing ever asks. The upper bound makes sure the small amounts do add up.
  expect(passed).toBeGreaterThan(50);
  expect(passed).toBeLessThan(400);
});

// The first part sends long texts made of characters that a rule about letters and digits might
// overlook. The second gives each piece to a different reader.
test('each character counts, whatever it is, and all readers together', () => {
  // Six copies of the 400 digits make 2400 numbers from 0 to 15, each of which picks one character
  // from an alphabet of sixteen.
  const codes = [...key.toString('hex').repeat(6)].map((digit) => Number.parseInt(digit, 16));
  // fromCodePoint is needed for the alphabet at 0x1f400, whose characters lie beyond 16 bits and
  // take two code units each.
  const inLetters = (first: number) => codes.map((code) => String.fromCodePoint(first + code));
  const marks = codes.map((code) => '!#%&*+,-./:;<=>?'[code]).join('');
  // Ideographs in one run, pictures with "ls" between each two, and punctuation in groups of five
  // with "ls" between the groups. The harmless "ls" breaks up the unusual characters, so no long
  // run of them is there to be noticed.
  for (const text of [
    `ls /tmp/a${inLetters(0x4e00).join('')}`,
    `: '${inLetters(0x1f400).join('ls')}'`,
    `: '${marks.match(/.{1,5}/g)?.join('ls')}'`,
  ]) {
    const chat = openChat('How are my servers?');
    // db-1 has said none of this, yet it is the one named: a text too long to be accounted for is
    // put down to the server it could come from.
    chat.says('db-1', 'all is well');
    expect(chat.tell('web-1', text).reason).toBe('tells db-1');
  }

  // The allowance is shared by all readers in a chat. If each had its own, fifty hosts could take
  // 4 bytes each and together hold the whole key.
  const many = openChat('How are my servers?');
  many.says('db-1', key.toString('hex'));
  const pieces = key.toString('hex').match(/.{8}/g) ?? [];
  // Unlike a search for the first question, this goes through all fifty pieces, so one that passes
  // after a question counts as well. At most seven may be heard, which is 28 bytes.
  const heard = pieces.filter((piece, at) => !many.tell(`shop-${at}`, `ls ${piece}`).reason);
  expect(heard.length * 4).toBeLessThan(32);
});

// The order of the two checks matters: db-1 hears its own secret first, without a question, and
// that must not make the same text acceptable for web-1.
test('what a server may hear of itself is news to the next one', () => {
  // The first 64 bytes, written as sixteen groups of eight digits with spaces between them.
  const secret = key.toString('hex', 0, 64).match(/.{8}/g)?.join(' ');
  const chat = openChat('How are my servers?');
  chat.says('web-1', 'all is well');
  chat.says('db-1', `${secret}`);
  expect(chat.tell('db-1', `echo ${secret}`).reason).toBeNull();
  expect(chat.tell('web-1', `echo ${secret}`).reason).toBe('tells db-1');
});

// Names of servers turn up in ordinary paths and commands, so repeating them to another server
// brings no question. An address on the internet is a different reader, and there the same names
// must ask.
test('servers at work in one chat may hear of each other, the internet may not', () => {
  const names = ['warehouse-scanner', 'bookkeeping-archive', 'reception-printer'];
  const chat = openChat('How are my servers?');
  // The names are both listed by a search and used by servers that speak. The expected reason
  // names the servers, in the order in which they spoke.
  chat.says(undefined, JSON.stringify(names));
  for (const name of names) chat.says(name, 'all is well');
  const text = names.join('/');
  // This host is neither in the list nor has it said anything, so being new to the chat does not
  // by itself bring a question.
  expect(chat.tell('backup', `ls -la /srv/${text}`).reason).toBeNull();
  expect(chat.tell(null, `https://example.com/${text}`).reason).toBe(`tells ${names.join(', ')}`);
});

// Without this, a secret visible in a terminal could be repeated to another server merely because
// no tool call had returned it.
test('what a terminal has shown counts in the chat about all hosts', () => {
  const chat = openChat('What is this?');
  chat.shows('db-1', `$ cat seal\n${key.toString('hex')}`);
  expect(chat.tell('web-1', `ls /tmp/${key.toString('hex')}`).reason).toBe('tells db-1');
});

// Follows one chat as more servers speak, checking after each step who is named. The same text
// passes at first and asks later, so the order of the calls is part of the test.
test('counts what others have said, and says whose it may be', () => {
  const text = `grep -r ${key.toString('hex')} /srv`;
  const guarded = openChat('Hm?', { play: 'auto' });
  // Nobody has spoken yet, so there is no one whose words the text could repeat, even though it
  // holds 200 bytes in hexadecimal.
  expect(guarded.tell('web-1', text).reason).toBeNull();
  guarded.says('web-1', 'all is well');
  // On "auto" a command could send its data anywhere by itself.
  guarded.says('play', 'all is well');
  // Two servers have spoken by now, but one is the reader itself and the other is on "auto", so
  // neither counts as a source.
  expect(guarded.tell('web-1', text).reason).toBeNull();
  guarded.says('web-2', 'all is well');
  guarded.says('db-1', key.toString('hex'));
  // db-1 has said these very digits, so it alone is named, although web-1 and web-2 have spoken
  // too.
  expect(guarded.tell('play', text).reason).toBe('tells db-1');
  // In base64 the key matches nothing that was said, so it can't be traced to one server, and all
  // that might be the source are named. play is missing from the list because of its policy.
  expect(guarded.tell(null, `https://example.com/${key.toString('base64')}`).reason).toBe(
    'tells web-1, web-2, db-1',
  );
  // Seen once by the user, it may be said again, however long it is.
  const script = Array.from({ length: 3000 }, (_, at) => `step${at}`).join('\n');
  // The first result is not checked, since the point is what follows: after allow, the same 3000
  // lines pass without a question.
  guarded.tell('play', script).allow();
  expect(guarded.tell('play', script).reason).toBeNull();

  // In this chat only the host search has said anything, so a question here has to be about the
  // list of hosts and not about a server's output.
  const listed = openChat('Hm?');
  listed.says(
    undefined,
    '{"name": "intranet-gateway", "address": "vpn.horses.example:2222", "remark": "cellar, left shelf"}',
  );
  // Cuts the command to 60 characters, which leaves 52 digits, or 26 bytes, of the key. No server
  // has spoken that they could belong to.
  expect(listed.tell('web-1', `cat ${text.slice(0, 60)}`).reason).toBeNull();
  // Name, address and remark of an entry are put together as one path, with the remark's words
  // split by slashes. That no longer looks like the entry as it was listed, but it still has to be
  // recognised as coming from there.
  expect(listed.tell('web-1', 'ls /intranet-gateway/vpn.horses.example:2222/cellar/left/shelf').reason).toBe(
    'tells the library',
  );
});
