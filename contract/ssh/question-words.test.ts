import { expect, test } from 'vitest';
import { asksForPassword } from './question-words.ts';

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
