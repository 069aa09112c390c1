/*
 * Checks which fields the form rules complain about, for both registration steps and for signing
 * in. Each row lays its changes over one complete form and compares the names of the fields, not
 * their texts.
 */
import { expect, test } from 'vitest';
import { type AccountFormValues, type RegistrationStep, registrationIssues, signInIssues } from './form-rules';

/**
 * The blanks around login and e-mail belong to the test: the row without changes expects no issue,
 * so the rules have to accept both.
 */
const complete: AccountFormValues = {
  login: ' Vera ',
  password: 'three quiet words',
  passwordAgain: 'three quiet words',
  displayName: 'Вера',
  email: ' vera@example.org ',
  phone: '+7 (999) 123-45-67',
  legalReady: true,
  emailRequired: true,
  callRequired: true,
  phoneRequired: true,
  phoneToken: 'called',
  emailToken: '',
  phoneEligible: true,
};
/**
 * Turns proof by call into proof by letter: the phone drops out and `emailToken` replaces
 * `phoneToken`.
 */
const byLetter = { callRequired: false, phoneRequired: false, phone: '', phoneToken: '', emailToken: 'read' };

test.each<[RegistrationStep | 'login', Partial<AccountFormValues>, string[]]>([
  ['create', {}, []],
  ['create', byLetter, []],
  ['create', { ...byLetter, emailToken: '' }, ['emailCode']],
  ['create', { phoneToken: '' }, ['phoneCode']],
  ['create', { emailRequired: null, phoneToken: '' }, ['policy']],
  ['create', { phoneEligible: false }, ['phone']],
  ['create', { phoneEligible: undefined }, []],
  ['create', { phone: '+7 (999) 123' }, ['phone']],
  ['create', { password: 'short', passwordAgain: 'shorts' }, ['password', 'passwordAgain']],
  ['create', { displayName: ' ', legalReady: false, email: 'vera@example' }, ['displayName', 'email', 'legal']],
  ['email', { password: '', displayName: '', email: 've ra@example.org' }, ['email']],
  ['login', { legalReady: false, email: '', password: 'x' }, []],
  ['login', { login: '-vera', password: '' }, ['login', 'password']],
])('to %s with %j', (step, changes, fields) => {
  const form = { ...complete, ...changes };
  const issues = step === 'login' ? signInIssues(form) : registrationIssues(form, step);
  // Sorted, so expected names must be written alphabetically: `legal` is found before `email` but
  // listed after it.
  expect(Object.keys(issues).sort()).toEqual(fields);
});
