import { type CSSProperties, useState } from 'react';
import { type Language, languageLabels, preferredLanguage } from '@/core/i18n/language';
import { entries } from './entries';
import { Specimens } from './specimens';
import { themes } from './themes';

const WIDTHS = [320, 360, 412, 600, 960];

/**
 * The address holds all choices: `/?gallery=<entry>&language=de&theme=…&width=360`. With `&plain` only the entries are
 * drawn, as wide as the window: that is what the frame shows, and what one takes pictures of.
 */
export function GalleryPage() {
  const [choices, setChoices] = useState(() => new URLSearchParams(location.search));
  const language = preferredLanguage(choices.get('language'));
  const theme = choices.get('theme') ?? Object.keys(themes)[0]!;
  const shown = choices.get('gallery') || '';
  if (choices.has('plain')) return <Specimens shown={shown} language={language} theme={theme} />;

  const choose = (name: string, value: string) => {
    const next = new URLSearchParams(choices);
    next.set(name, value);
    history.replaceState(null, '', `?${next}`);
    setChoices(next);
  };
  const width = choices.get('width') ?? '412';
  const titles = Object.fromEntries([...entries].map(([name, { title }]) => [name, title]));
  const switches: [string, string, Record<string, string>][] = [
    ['gallery', shown, { '': 'Everything', ...titles }],
    ['language', language, languageLabels satisfies Record<Language, string>],
    ['theme', theme, Object.fromEntries(Object.keys(themes).map(name => [name, name]))],
    ['width', width, Object.fromEntries(WIDTHS.map(value => [value, `${value} px`]))],
  ];
  return (
    <div style={styles.page}>
      <div style={styles.switches}>
        {switches.map(([name, value, options]) => (
          <select key={name} aria-label={name} value={value} onChange={event => choose(name, event.target.value)}>
            {Object.entries(options).map(([option, label]) => (
              <option key={option} value={option}>
                {label}
              </option>
            ))}
          </select>
        ))}
      </div>
      <iframe title="Gallery" src={`?${choices}&plain`} style={{ ...styles.frame, width: Number(width) }} />
    </div>
  );
}

const styles = {
  page: {
    flex: 1,
    display: 'flex',
    flexDirection: 'column',
    alignItems: 'center',
    height: '100%',
    background: '#8b9096',
  },
  switches: { display: 'flex', gap: 8, padding: 8 },
  frame: { flex: 1, border: 0, maxWidth: '100%', background: '#fff' },
} satisfies Record<string, CSSProperties>;
