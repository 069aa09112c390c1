import { isRecord } from '@/basics/record-checks';

export type AdminRegion = 'ru' | 'eea';

/** What is known of one region's server. */
export type AdminRegionPanel = { region: AdminRegion; isConfigured: boolean; origin?: string };

/** The product runs two servers that share nothing; `current` is the one that answers. */
export type AdminModels = { current: AdminRegion; panels: readonly AdminRegionPanel[] };

export function parseAdminModels(value: unknown): AdminModels {
  const { current, panels }: Record<string, unknown> = isRecord(value) ? value : {};
  if (!isRegion(current) || !Array.isArray(panels)) throw new Error('Сервер недоступен.');
  return {
    current,
    panels: panels
      .filter(isRecord)
      .flatMap(({ region, status, origin }) =>
        isRegion(region)
          ? [{ region, isConfigured: status === 'configured', ...(typeof origin === 'string' && { origin }) }]
          : [],
      ),
  };
}

function isRegion(value: unknown): value is AdminRegion {
  return value === 'ru' || value === 'eea';
}

/** Where the panel of another region's server is. An address that could lead elsewhere is refused. */
export function panelAddress(origin: string): string {
  const url = URL.canParse(origin) ? new URL(origin) : undefined;
  if (url?.protocol !== 'https:' || url.username || url.password) throw new Error('Неверная ссылка предложения.');
  return `${url.origin}/admin.html`;
}
