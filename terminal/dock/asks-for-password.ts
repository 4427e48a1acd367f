const words = [
  'password',
  'passphrase',
  'passcode',
  'passwort',
  'kennwort',
  'mot de passe',
  'contraseña',
  'senha',
  'пароль',
  '密码',
  '密碼',
  '口令',
  'パスワード',
  '암호',
  '비밀번호',
];
const question = new RegExp(`(?:${words.join('|')})[^:：]*[:：]\\s*$`, 'i');

/** No question is longer, and a line may be as long as the server likes. */
const longestQuestion = 300;

/** Whether a program waits for a password in this line. Most ask in the language of the server. */
export const asksForPassword = (textBeforeCursor: string): boolean =>
  question.test(textBeforeCursor.slice(-longestQuestion));
