/*
 * Words a release as a label and shows the one of the running build.
 */
import { t } from '@/core/i18n/language';
import { buildInfo } from '@/net/api/client/build-info';
import { g } from '@/ui/kit/pages/page-styles';
import { SectionText } from '@/ui/kit/text/section-text';
import type { NativeRelease } from './release-feed';

/**
 * In Russian, "v178" and "196" become "V178 · сборка 196". The update row uses it too.
 */
export function nativeReleaseLabel({ version, build }: NativeRelease): string {
  return t('{0} · сборка {1}', [version.toUpperCase(), build]);
}

/** Which build of the app this is. */
export function ApplicationVersion() {
  return <SectionText style={[g.small, { textAlign: 'center' }]}>{nativeReleaseLabel(buildInfo)}</SectionText>;
}
