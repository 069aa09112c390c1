import { useEffect, useImperativeHandle, useRef } from 'react';
import type { WebFrameProps } from './web-frame';

export function WebFrame({ ref, title, address, onLoad, onMessage, onFailure }: WebFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const hasLoaded = useRef(false);
  // Shut in as it is, the page has no address of its own that could be named here.
  useImperativeHandle(ref, () => ({ post: text => frame.current?.contentWindow?.postMessage(text, '*') }), []);
  useEffect(() => {
    const hear = ({ source, data }: MessageEvent) => {
      if (source === frame.current?.contentWindow && typeof data === 'string') onMessage(data);
    };
    window.addEventListener('message', hear);
    return () => window.removeEventListener('message', hear);
  }, [onMessage]);
  return (
    <iframe
      ref={frame}
      title={title}
      src={address}
      sandbox="allow-scripts"
      referrerPolicy="no-referrer"
      onLoad={() => {
        // A second page is another one.
        if (hasLoaded.current) onFailure();
        else onLoad();
        hasLoaded.current = true;
      }}
      onError={onFailure}
      style={{ position: 'absolute', width: '100%', height: '100%', border: 0 }}
    />
  );
}
