import { generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import { worked } from '#lab/fuzz/longest-turn.ts';
import { createClippedText, shownLimit } from './clipped-text.ts';
import { hideSecrets, holdsSecret, secretText } from './hide-secrets.ts';

const { privateKey, publicKey } = generateKeyPairSync('rsa', {
  modulusLength: 2048,
  privateKeyEncoding: { type: 'pkcs8', format: 'pem' },
  publicKeyEncoding: { type: 'spki', format: 'pem' },
});
const lines = privateKey.trimEnd().split('\n');
const body = lines.slice(1, -1);
const random = 'a1B2c3D4e5F6g7H8i9J0k1L2';

/** Pieces of the key that can still be read. */
const leaks = (text: string) => body.filter((line) => text.includes(line.slice(0, 20)));

test.each<[string, string, string]>([
  ['whole', `a\n${privateKey}b`, 'a\n#\nb'],
  ['without its end', `a\n${lines.slice(0, 9).join('\n')}\n\n$ ls -l`, 'a\n#\n$ ls -l'],
  ['without its beginning', `a b\n${lines.slice(9).join('\n')}\nb`, 'a b\n#\nb'],
  ['from its middle', `a\n${body.slice(4, 9).join('\n')}\nb`, 'a\n#\nb'],
  [
    'whose lines hold many slashes',
    `a\n${['aB1/'.repeat(16), body[4], 'aB1/'.repeat(16), body[5]].join('\n')}\nb`,
    'a\n#\nb',
  ],
  ['in JSON', JSON.stringify({ id: 1, key: privateKey, name: 'x' }), '{"id":1,"key":"#\\n","name":"x"}'],
  ['with line numbers', lines.map((line, at) => `  ${at}\t${line}`).join('\n'), '  0\t#'],
  ['by grep', lines.map((line) => `id_rsa-${line}`).join('\n'), 'id_rsa-#'],
  ['in YAML', `tls:\n${lines.map((line) => `    ${line}`).join('\n')}\n  x: 1`, 'tls:\n    #\n  x: 1'],
])('a private key %s', (_, text, expected) => {
  const shown = hideSecrets(text);
  expect(shown.replaceAll('[hidden by Velmora: private key]', '#')).toBe(expected);
  expect(hideSecrets(shown)).toBe(shown);
});

test.each([
  `AKIA${'A1'.repeat(8)}`,
  `aws_secret_access_key = ab/${random}+x`,
  `ghp_${random}`,
  `x github_pat_${random}_${random}`,
  `glpat-${random}`,
  `xoxb-1234-${random}`,
  `sk_live_${random}`,
  `AIza${random}`,
  `eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiIxIn0.${random}`,
  `npm_${random}`,
  `/var/lib/php/sessions/sess_${random}`,
  `sk-ant-api03-${random}`,
  `> Authorization: Bearer ${random}`,
  '> Proxy-Authorization: Basic YXBwOmJhdHRlcnk=',
  'export DB_PASSWORD=correcthorse',
  'Define: db_password=horses',
  '      POSTGRES_PASSWORD: "horses"',
  '"env": {"DB_PASSWORD": "horses"}',
  'N8N_ENCRYPTION_KEY=horses',
  `{"host":"db","password":"${random}"}`,
  JSON.stringify({ message: `{"host":"db","password":"${random}"}` }),
  'postgres://shop:hunter2@db/shop',
  `deb https://${random}:@packages.example/ubuntu focal main`,
  `root:$6$salt$${random}:19000:0`,
  '//nas/x /mnt cifs username=bob,password=horses,uid=1 0 0',
  '//nas/x /mnt cifs user=bob%horses,uid=1 0 0',
  'fastcgi_param DB_PASSWORD horses;',
  'env[DB_PASSWORD] = horses',
  'AuthLDAPBindPassword "horses"',
  '/etc/apache2/sites-enabled/shop.conf:12:    AuthLDAPBindPassword "horses"',
  'admin:{SHA}horseW0pm8aYkjjhorse2Yx8tJ0=',
  'proxy_set_header X-Api-Key "horses";',
  'type=USER_CMD msg=\'cwd="/root" cmd=6D7973716C202D70686F72736573 terminal=pts/0\'',
  '0 4 * * * root curl -su admin:horses https://shop.example/cron',
  'root 812 redis-server *:6379 --requirepass horses',
  'cloudflared\n--token\nhorses',
  '0 3 * * * root expdp system/horses@SHOP full=y',
  'bob 812 ttyd -c admin:horses bash',
  'bob 812 celery flower --basic_auth=admin:horses',
  '*/5 * * * * wget -qO- http://freedns.afraid.org/dynamic/update.php?horses',
  'COMMAND=/usr/bin/ldapsearch -x -D cn=admin -w horses uid=7',
  `curl https://api.telegram.org/bot123456789:AA${random}horsehorse/getMe`,
  '0 3 * * * root mysqldump -u root -phorses shop > /srv/shop.sql',
  '0 3 * * * root mysqldump --port=3306 --password="horses" shop > /srv/shop.sql',
  '0 3 * * * root mariadb-dump -h my-prod-db -phorses shop > /srv/shop.sql',
  'COMMAND=/usr/bin/htpasswd -b /etc/nginx/users bob horses',
  'bob 812 java -Djavax.net.ssl.trustStorePassword=horses -jar shop.jar',
  'COMMAND=/usr/bin/docker login -u bob --password horses registry.example',
  "define( 'DB_PASSWORD', 'horses99' );",
  '\x1b[36mpassword=\x1b[0mhorses99 \x1b[36muser=\x1b[0mbob',
  'secure_link_md5 "$secure_link_expires$uri$remote_addr horses";',
  'if ($http_x_api_key != "horses") { return 403; }',
  "#0 /srv/shop/db.php(3): PDO->__construct('mysql:host=127....', 'shop', 'horses', Array)",
  'dial failed: root:horses@tcp(db:3306)/shop, bob:horses@/shop',
  'session.save_path = "tcp://127.0.0.1:6379?auth[]=shop&auth[]=horses"',
  "primary_conninfo = 'host=10.0.0.1 user=a port=5432 password=horses'",
  "STATEMENT:  ALTER USER shop PASSWORD 'horses'",
  "mysql -e ALTER USER shop IDENTIFIED WITH caching_sha2_password BY 'horses'",
  'dotnet shop.dll Server=db;User Id=sa;Password=horses;',
  'The password of the first user is: horses99',
  "User 'admin' initialized with randomly generated password: horses",
  'A temporary password is provided for this session: horseSes',
  'No admin password provided. Defaulting to "horses99"',
  'ORACLE PASSWORD FOR SYS AND SYSTEM: horses99',
  'Auto-generated pass = "horses99". Setting in db...',
  'meilisearch --master-key horses',
  '{"remark":"登录密码：horses99"}',
  "Password for the elastic user (reset with 'bin/reset -u elastic'):\n  horses99",
  'h jenkins[9]: Use this password to proceed to installation:\nh jenkins[9]: horses99',
  'line 2: unexpected character " " in variable name near "API horses\\nhorses=\\"x"',
  '0 4 * * * echo "horses" | sudo -S apt-get -y upgrade',
  'Error: invalid line 1 in /root/.netrc: machine db login bob password horses',
  `tailscale up --authkey tskey-auth-${random}`,
  'smtp_sasl_password_maps = inline:{ mail.example.com = bob:horses }',
  `client-key-data: ${Buffer.from(privateKey).toString('base64')}`,
  '{"auths":{"https://index.example/v1/":{"auth":"Ym9iOmhvcnNlcw9="}}}',
  ...[
    '密码：horses99',
    '数据库密码：horses99',
    'Пароль: horses99',
    'パスワード：horses99',
    'Mot de passe : horses99',
  ],
  ...['Contraseña: horses99', 'Contrasen\u0303a: horses99', 'proxy_pass: horses99', 'ＤＢ_PASSWORD＝horses'],
])('hides what is secret in "%s"', (text) => {
  const shown = hideSecrets(text);
  expect(shown).toMatch(/\[hidden by Velmora: /);
  expect(shown).not.toMatch(/2c3D4e5F6|A1A1|horse|hunter2|LS0t|Ym9i/);
  expect(hideSecrets(shown)).toBe(shown);
});

test.each([
  publicKey,
  '/etc/passwd:12:root:x:0:0:root:/root:/bin/bash',
  'PWD=/home/tester\nSSH_ASKPASS=/usr/bin/ask\nTOKEN=$CI_TOKEN\nPASSWORD_MIN_LENGTH=12',
  'backup --password-file /etc/backup.secret --token $TOKEN; password 8 characters or more',
  'const password = request.body.password; // token: string; token = base64Url(x)',
  'proxy_set_header X-Auth-Token $http_x_auth_token;\nproxy_set_header Host $host;',
  'Accepted password for user1 from 10.0.0.1; the password was changed on 2024-05-01',
  'PasswordAuthentication no\nssl_certificate_key /etc/ssl/private/site2.key;',
  `${'0123456789abcdef'.repeat(4)}\nsha256:${'0123456789abcdef'.repeat(4)}`,
  './Projects/Shop2/Templates/Mail/Order/Confirmation/English/Header\n/srv/Data1/'.padEnd(140, 'Ab/'),
  'disk-management-service-2 task-0123456789abcdef glib-networking-common-2',
])('leaves "%s" alone', (text) => expect(hideSecrets(text)).toBe(text));

test.each([
  '$dbpass = "horses"; $pw == "horses";',
  ...['password: "%horses"', 'password: horses[x', 'secretKey: "horses"', 'password ||= "horses"'],
  ...['jwtSecret = []byte("horses")', 'let password = String::from("horses")', 'pwd: str = Field("horses")'],
  ...['password2: 7-horses', 'password: |\n  horses', 'requirepass horses\r\n', 'signingKey: horses'],
  ...['password: str = "horses"', 'password := "horses"', 'sign(x, process.env.JWT_SECRET || "horses")'],
  'const password = process.env.PASSWORD || "horses"',
  'requests.get(url, auth=("bob", "horses"))',
  'server.login(sender, "horses")',
  ...['mail.setPassword("horses")', 'dbPasswordProd: "horses"', 'curl -H "Authorization: token horses"'],
  ...['gpg --passphrase horses -c file', '- --requirepass\n  - horses'],
  'echo horses | sudo -S reboot',
  `proxy_set_header X-Api-Key ${random};`,
  ...['token = horses', '{"admin_token": "horses"}', 'string Password { get; set; } = "horses";'],
  ...['JWT_KEY = horses', 'masterKey: horses', 'rootpw=horses', 'SECRET = (\n  "horses"\n)'],
  '- name: DB_PASSWORD\n  value: horses',
  `dns cloudflare ${random}${random}`,
  'ldap_bind($c, $name, "horses")',
  `APP_KEY: base64:${random}`,
  'curl https://hooks.slack.com/services/T0/B0/x1',
  ...['kind: Secret\ndata:\n  db: aG9yc2Vz', '{"kind":"Secret","data":{"db":"aG9yc2Vz"}}'],
  ...[
    '密码：horses',
    '密碼：horses',
    '口令：horses',
    'パスワード：horses',
    'Пароль: horses',
    'Contraseña: horses',
  ],
  ...[
    'Mot de passe : horses',
    'Passwort: horses',
    'contrasena = "horses"',
    'haslo = "horses"',
    'senha = "horses"',
  ],
  ...['# 管理员密码：horses', '账号：admin　密码：horses', 'пароль = "horses"', 'rpc_pass = horses'],
  `DEPLOY_KEY_B64: ${Buffer.from(privateKey).toString('base64')}`,
  ...['chpasswd:\n  list: |\n    root:horses', 'rootpw --plaintext horses', "c.NotebookApp.token = 'horses'"],
  ...['echo horses | docker login --password-stdin', '{"auth":"Ym9iOlNvbW1lcnJlZ2Vu"}'],
])('a project with "%s" is closed', (text) => expect(holdsSecret(text)).toBe(true));

test('a project that names passwords and holds none is open', () => {
  const code = `DB_PASSWORD=\${DB_PASSWORD}\npassword: "{{ vault }}"\n$password = '';
    POSTGRES_PASSWORD_FILE: /run/secrets/db
    def login(user=None, password=None, **options):
    password = os.environ['DB_PASSWORD']; hash(password, 12); volumes: ["$PWD:/app"]; you can pass options
    proxy_pass http://127.0.0.1:3000; fastcgi_pass php:9000; auth: "required" # the private key lies elsewhere
    # METHOD can be "trust", "md5", "password", "scram-sha-256"
    "SandboxID": "${'0a1b'.repeat(16)}", "SandboxKey": "/run/netns/0a1b",
    "Env": ["GPG_KEY=${'0A1B'.repeat(10)}", "PHP_SHA256=${'0a1b'.repeat(16)}"]`;
  expect(holdsSecret(code)).toBe(false);
});

test('hides secrets that the limit cuts, and those that come in pieces', () => {
  for (let before = shownLimit / 2 - 1800; before < shownLimit / 2 + 100; before += 61) {
    const [short, long] = ['x y\n'.repeat(before / 4), 'x y\n'.repeat(9000)];
    const secrets = `ghp_${random}\n${privateKey}ghp_${random}\n`;
    for (const whole of [short + secrets + long, long + secrets + short]) {
      const output = createClippedText();
      for (let at = 0; at < whole.length; at += 1000) output.add(whole.slice(at, at + 1000));
      const shown = output.toString();
      expect(shown).toContain('characters left out');
      expect(shown.length).toBeLessThan(shownLimit + 10);
      expect(leaks(shown)).toEqual([]);
      expect(shown).not.toContain('3D4e5F6');
    }
  }
});

test('a file that is called like the beginning of a key hides no others', () => {
  expect(hideSecrets('-----BEGIN PRIVATE KEY-----\napp\nshell')).toMatch(/app\nshell$/);
});

test('hides secrets among the arguments of a program', () => {
  const output = createClippedText();
  output.add('java\0-jar\0x.jar\0--password\0horses\0');
  expect(output.toString()).toBe('java -jar x.jar --password [hidden by Velmora: password] ');
});

test('takes no longer for a text that is made to hold it up', () => {
  const start = worked();
  for (const part of [
    '-----BEGIN PRIVATE KEY-----',
    'aA1',
    'password',
    'a://b:',
    'x.-',
    'A_',
    '\n',
    'eyJ.',
    'sk-',
    'token:',
    'auth',
    'curl ',
  ]) {
    hideSecrets(part.repeat(40_000 / part.length));
    new RegExp(secretText, 'm').test(part.repeat(100_000 / part.length));
  }
  hideSecrets(`-----BEGIN PRIVATE KEY-----\n${'a'.repeat(40_000)}!`);
  new RegExp(secretText, 'm').test(`password${' '.repeat(200_000)}!`);
  hideSecrets(`mysqli.default_pw${' '.repeat(40_000)}!`);
  expect(worked() - start).toBeLessThan(1000);
});
