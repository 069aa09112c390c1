import { type Ref, useImperativeHandle, useRef } from 'react';
import { StyleSheet } from 'react-native';
import { WebView } from 'react-native-webview';

export type WebFrameHandle = {
  /** Tells the page something. */
  post(text: string): void;
};

export type WebFrameProps = {
  ref: Ref<WebFrameHandle>;
  /** For those who don't see the page, translated. */
  title: string;
  /** The one page that may be shown. It knows nothing of the app, and keeps nothing. */
  address: string;
  /** The page has come. */
  onLoad: () => void;
  /** Only what this page says. */
  onMessage: (text: string) => void;
  /** The page wants to open another one in a window of its own. In a browser it can't ask for that. */
  onWindow: (address: string) => void;
  /** The page can't be shown, or has left its address. */
  onFailure: () => void;
};

/** Shows a page of the server inside of the app. It fills the view around it. */
export function WebFrame({ ref, title, address, onLoad, onMessage, onWindow, onFailure }: WebFrameProps) {
  const view = useRef<WebView>(null);
  useImperativeHandle(ref, () => ({ post: text => view.current?.postMessage(text) }), []);
  const isOwn = ({ url }: { url: string }) => url === address;
  return (
    <WebView
      ref={view}
      accessibilityLabel={title}
      source={{ uri: address }}
      originWhitelist={['*']}
      onShouldStartLoadWithRequest={isOwn}
      onLoadEnd={({ nativeEvent }) => isOwn(nativeEvent) && onLoad()}
      onNavigationStateChange={state => {
        if (!isOwn(state) && state.url !== 'about:blank') onFailure();
      }}
      onMessage={({ nativeEvent }) => {
        if (isOwn(nativeEvent) || nativeEvent.url === new URL(address).origin) onMessage(nativeEvent.data);
      }}
      onOpenWindow={({ nativeEvent }) => onWindow(nativeEvent.targetUrl)}
      onError={onFailure}
      onHttpError={({ nativeEvent }) => isOwn(nativeEvent) && onFailure()}
      onRenderProcessGone={onFailure}
      sharedCookiesEnabled={false}
      thirdPartyCookiesEnabled={false}
      domStorageEnabled={false}
      saveFormDataDisabled
      javaScriptCanOpenWindowsAutomatically={false}
      allowFileAccess={false}
      allowFileAccessFromFileURLs={false}
      allowUniversalAccessFromFileURLs={false}
      mixedContentMode="never"
      geolocationEnabled={false}
      mediaPlaybackRequiresUserAction
      scrollEnabled={false}
      style={StyleSheet.absoluteFill}
    />
  );
}
