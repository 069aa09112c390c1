import { useEffect, useState } from 'react';
import { files } from '@/platform/files';
import { pictures } from '@/platform/pictures';
import { useSteadyHandler } from '@/ui/kit/hooks/steady-handler';
import { FillingPicture } from '@/ui/kit/light/filling-picture';
import { memo } from '@/ui/theme/look';

/** A small file can unfold to more points than a device has memory for. */
const MOST_PIXELS = 100_000_000;

type LocalPictureProps = {
  /** An address of `@/platform/files`. */
  uri: string;
  label?: string;
  resizeMode?: 'cover' | 'contain';
  /** Width by height, known before the picture is drawn. */
  onRatio?: (ratio: number) => void;
  /** It is drawn. */
  onShown?: () => void;
  /** It is no picture, or one too large to be shown. */
  onFailure?: () => void;
};

/** Fills its container with a picture that lies on this device. */
export const LocalPicture = memo(function LocalPicture({
  uri,
  label,
  resizeMode = 'cover',
  onRatio,
  onShown,
  onFailure,
}: LocalPictureProps) {
  const [url, setUrl] = useState<string>();
  const tellRatio = useSteadyHandler((ratio: number) => onRatio?.(ratio));
  const tellShown = useSteadyHandler(() => onShown?.());
  const fail = useSteadyHandler(() => onFailure?.());
  useEffect(() => {
    let isShown = true;
    let close = () => {};
    openPicture(uri).then(
      picture => {
        if (!isShown) return picture.release();
        close = picture.release;
        tellRatio(picture.ratio);
        setUrl(picture.url);
      },
      () => {
        if (!isShown) return;
        // The one before it is another picture.
        setUrl(undefined);
        fail();
      },
    );
    return () => {
      isShown = false;
      close();
    };
  }, [uri, tellRatio, fail]);
  if (!url) return null;
  return <FillingPicture uri={url} label={label} resizeMode={resizeMode} onLoad={tellShown} onError={fail} />;
});

/** Whatever a sender calls it: what its first bytes say decides. */
async function openPicture(uri: string): Promise<{ url: string; release: () => void; ratio: number }> {
  const header = await pictures.inspect(uri);
  if (!header || header.width * header.height > MOST_PIXELS) throw new Error('PICTURE_UNREADABLE');
  return { ...(await files.open(uri)), ratio: header.width / header.height };
}
