import { expect, test } from 'vitest';
import { asksForOwnPassword, asksForPassword } from './question-words.ts';

test.each([
  ['[sudo] password for tester: ', true],
  ["Enter passphrase for key '/home/tester/.ssh/id_ed25519': ", true],
  ["root@10.0.0.1's password:", true],
  ['[sudo] tester 的密码：', true],
  ['Mot de passe : ', true],
  ['', false],
  ['tester@lab:~$ ', false],
  ['tester@lab:~/passwords$ ', false],
  ['tester@lab:~$ grep -r password: /etc', false],
  ['Password: 8 characters are missing', false],
])('%j asks for a password: %j', (line, asks) => {
  expect(asksForPassword(line)).toBe(asks);
});

test.each([
  ['Password for novak@pfSense.lan:', true],
  ['Password for admin@nova-fw.lan:', true],
  ['Пароль для Новиков:', true],
  ['新浪云 密码：', true],
  ['Hasło:', true],
  ['New password:', false],
  ['(current) UNIX password:', true],
  ['Retype new UNIX password:', false],
  ['Neues Passwort:', false],
  ['Nowe hasło:', false],
  ['Nuova password:', false],
  ['Новый пароль:', false],
  ['新的 密码：', false],
  ['重新输入密码：', false],
  ['新しいパスワード:', false],
  ['새 비밀번호:', false],
])('%j asks for the password that one has: %j', (question, isOwn) => {
  expect(asksForOwnPassword(question)).toBe(isOwn);
});
