// Reads and uses windows of other applications on macOS. Each run obeys one command and answers with one JSON object:
//
//   status | prompt-accessibility | prompt-screen
//   windows [--include-minimized]
//   icons                            reads {paths, size}
//   focus WINDOW
//   snapshot WINDOW [--screenshot]
//   act WINDOW                       reads {actions, includeScreenshot}
//
// Windows are known by the numbers that the window server gives them. What stands in them, accessibility tells.

#import <AppKit/AppKit.h>
#import <ApplicationServices/ApplicationServices.h>
#import <Carbon/Carbon.h>
#import <ScreenCaptureKit/ScreenCaptureKit.h>
#import <dlfcn.h>
#import <signal.h>
#import <sys/sysctl.h>

typedef NSDictionary<NSString *, id> Record;

static const NSUInteger kMostWindows = 64;
static const NSUInteger kMostElements = 160;
static const int kDeepest = 9;
/** Points that the pointer may have moved by itself. */
static const double kTakeover = 28;

/** Boxed as they are, some compilers would make numbers of them. */
static NSNumber *Truth(BOOL value) { return value ? @YES : @NO; }

static double Clamp(double value, double least, double most) {
  return fmax(least, fmin(most, value));
}

static double Number(Record *record, NSString *name, double otherwise) {
  id value = record[name];
  return [value isKindOfClass:NSNumber.class] ? [value doubleValue] : otherwise;
}

static NSString *Words(Record *record, NSString *name) {
  id value = record[name];
  return [value isKindOfClass:NSString.class] ? value : @"";
}

static NSArray *ListIn(Record *record, NSString *name) {
  id value = record[name];
  return [value isKindOfClass:NSArray.class] ? value : @[];
}

static int Answer(Record *answer, int status) {
  NSData *text = [NSJSONSerialization dataWithJSONObject:answer options:0 error:nil];
  if (text == nil) return 1;
  [NSFileHandle.fileHandleWithStandardOutput writeData:text];
  return status;
}

static Record *ReadInput(void) {
  NSData *text = [NSFileHandle.fileHandleWithStandardInput readDataToEndOfFile];
  id input = text.length == 0 ? nil : [NSJSONSerialization JSONObjectWithData:text options:0 error:nil];
  return [input isKindOfClass:NSDictionary.class] ? input : @{};
}

static void Pause(int milliseconds) { usleep((useconds_t)milliseconds * 1000); }

#pragma mark Windows

@interface Window : NSObject
@property CGWindowID number;
@property pid_t pid;
@property CGRect bounds;
@property(copy) NSString *appName, *bundleId, *bundlePath, *title;
@property BOOL focused, minimized;
/** As accessibility knows it; nothing without leave. */
@property id element;
@end
@implementation Window
@end

/** An attribute of an element; nothing where it has none or doesn't answer. */
static id Attribute(id element, CFStringRef name) {
  CFTypeRef value = NULL;
  if (element == nil) return nil;
  AXError error = AXUIElementCopyAttributeValue((__bridge AXUIElementRef)element, name, &value);
  return error == kAXErrorSuccess ? CFBridgingRelease(value) : nil;
}

static NSString *TextIn(id element, CFStringRef name) {
  id value = Attribute(element, name);
  return [value isKindOfClass:NSString.class] ? value : @"";
}

static BOOL IsTrue(id element, CFStringRef name) {
  id value = Attribute(element, name);
  return [value isKindOfClass:NSNumber.class] && [value boolValue];
}

static CGRect FrameOf(id element) {
  CGRect frame = CGRectNull;
  id origin = Attribute(element, kAXPositionAttribute);
  id size = Attribute(element, kAXSizeAttribute);
  if (origin == nil || size == nil) return frame;
  frame = CGRectZero;
  AXValueGetValue((__bridge AXValueRef)origin, kAXValueTypeCGPoint, &frame.origin);
  AXValueGetValue((__bridge AXValueRef)size, kAXValueTypeCGSize, &frame.size);
  return frame;
}

static id ApplicationElement(pid_t pid) {
  return CFBridgingRelease(AXUIElementCreateApplication(pid));
}

/** The window that lies in the same place, and of several there the one with the same title. */
static id ElementOf(Window *window, NSArray *candidates) {
  id found = nil;
  for (id element in candidates) {
    CGRect frame = FrameOf(element);
    BOOL isThere = !CGRectIsNull(frame) && fabs(frame.origin.x - window.bounds.origin.x) < 2 &&
                   fabs(frame.origin.y - window.bounds.origin.y) < 2 &&
                   fabs(frame.size.width - window.bounds.size.width) < 2 &&
                   fabs(frame.size.height - window.bounds.size.height) < 2;
    if (!isThere) continue;
    if ([TextIn(element, kAXTitleAttribute) isEqualToString:window.title]) return element;
    if (found == nil) found = element;
  }
  return found;
}

static pid_t ParentOf(pid_t pid) {
  int name[] = {CTL_KERN, KERN_PROC, KERN_PROC_PID, pid};
  struct kinfo_proc process;
  size_t size = sizeof(process);
  if (sysctl(name, 4, &process, &size, NULL, 0) != 0 || size == 0) return 0;
  return process.kp_eproc.e_ppid;
}

/** The program that asks, and the browser that shows its windows. */
static BOOL IsOwn(pid_t pid) {
  pid_t host = getppid();
  return pid == getpid() || pid == host || (host > 1 && ParentOf(pid) == host);
}

static Window *ReadWindow(Record *told) {
  Window *window = [Window new];
  window.number = [told[(id)kCGWindowNumber] unsignedIntValue];
  window.pid = [told[(id)kCGWindowOwnerPID] intValue];
  window.title = told[(id)kCGWindowName] ?: @"";
  CGRect bounds = CGRectZero;
  CFDictionaryRef place = (__bridge CFDictionaryRef)told[(id)kCGWindowBounds];
  if (place != NULL) CGRectMakeWithDictionaryRepresentation(place, &bounds);
  window.bounds = bounds;
  NSRunningApplication *app =
      [NSRunningApplication runningApplicationWithProcessIdentifier:window.pid];
  window.appName = told[(id)kCGWindowOwnerName] ?: app.localizedName ?: @"";
  window.bundleId = app.bundleIdentifier ?: @"";
  window.bundlePath = app.bundleURL.path ?: @"";
  return window;
}

/** The front one first. */
static NSArray<Window *> *ListWindows(BOOL withMinimized) {
  CGWindowListOption which = kCGWindowListExcludeDesktopElements |
                             (withMinimized ? kCGWindowListOptionAll : kCGWindowListOptionOnScreenOnly);
  NSArray *all = CFBridgingRelease(CGWindowListCopyWindowInfo(which, kCGNullWindowID));
  pid_t front = NSWorkspace.sharedWorkspace.frontmostApplication.processIdentifier;
  NSMutableDictionary<NSNumber *, NSArray *> *elements = [NSMutableDictionary dictionary];
  NSMutableArray<Window *> *windows = [NSMutableArray array];
  BOOL hasFocused = NO;
  for (Record *told in all) {
    if (windows.count >= kMostWindows) break;
    // Menus, the dock and what floats above everything lie in other layers.
    if ([told[(id)kCGWindowLayer] intValue] != 0) continue;
    if (Number(told, (id)kCGWindowAlpha, 1) <= 0) continue;
    Window *window = ReadWindow(told);
    if (IsOwn(window.pid) || window.bounds.size.width < 60 || window.bounds.size.height < 40) continue;
    NSNumber *pid = @(window.pid);
    if (elements[pid] == nil) {
      id list = AXIsProcessTrusted() ? Attribute(ApplicationElement(window.pid), kAXWindowsAttribute) : nil;
      elements[pid] = [list isKindOfClass:NSArray.class] ? list : @[];
    }
    window.element = ElementOf(window, elements[pid]);
    if (![told[(id)kCGWindowIsOnscreen] boolValue]) {
      // What is on another space or hidden by its application isn't minimized.
      window.minimized = IsTrue(window.element, kAXMinimizedAttribute);
      if (!window.minimized) continue;
    }
    // Without leave to record the screen only accessibility tells titles.
    if (window.title.length == 0) window.title = TextIn(window.element, kAXTitleAttribute);
    window.focused = !hasFocused && !window.minimized && window.pid == front;
    hasFocused = hasFocused || window.focused;
    [windows addObject:window];
  }
  return windows;
}

static Window *FindWindow(CGWindowID number) {
  for (Window *window in ListWindows(NO)) {
    if (window.number == number) return window;
  }
  return nil;
}

static Record *Bounds(CGRect bounds) {
  return @{
    @"x" : @(lround(bounds.origin.x)),
    @"y" : @(lround(bounds.origin.y)),
    @"width" : @(MAX(1, lround(bounds.size.width))),
    @"height" : @(MAX(1, lround(bounds.size.height))),
  };
}

static Record *Describe(Window *window) {
  return @{
    @"windowId" : @(window.number),
    @"pid" : @(window.pid),
    @"appName" : window.appName,
    @"bundleId" : window.bundleId,
    @"bundlePath" : window.bundlePath,
    @"title" : window.title,
    @"bounds" : Bounds(window.bounds),
    @"focused" : Truth(window.focused),
    @"minimized" : Truth(window.minimized),
  };
}

/** What the system tells of applications changes only while the run loop turns. */
static BOOL IsInFront(Window *window) {
  CFRunLoopRunInMode(kCFRunLoopDefaultMode, 0.001, false);
  return NSWorkspace.sharedWorkspace.frontmostApplication.processIdentifier == window.pid;
}

/** The system may take a moment. */
static BOOL BringForward(Window *window) {
  NSRunningApplication *app =
      [NSRunningApplication runningApplicationWithProcessIdentifier:window.pid];
  AXUIElementRef element = (__bridge AXUIElementRef)window.element;
  if (element != NULL) {
    AXUIElementSetAttributeValue(element, kAXMinimizedAttribute, kCFBooleanFalse);
    AXUIElementSetAttributeValue(element, kAXMainAttribute, kCFBooleanTrue);
    AXUIElementPerformAction(element, kAXRaiseAction);
  }
  id application = ApplicationElement(window.pid);
  AXUIElementSetAttributeValue((__bridge AXUIElementRef)application, kAXFrontmostAttribute,
                               kCFBooleanTrue);
  [app activateWithOptions:0];
  for (int time = 0; time < 20 && !IsInFront(window); time++) Pause(20);
  return IsInFront(window);
}

static CGRect LiveBounds(Window *window) {
  CGRect frame = FrameOf(window.element);
  return CGRectIsNull(frame) ? window.bounds : frame;
}

#pragma mark What stands in a window

@interface Walk : NSObject
@property BOOL hasPassword;
@property(readonly) NSMutableArray<NSString *> *lines;
@property(readonly) NSMutableDictionary<NSString *, id> *elements;
@property CGRect window;
@end
@implementation Walk
- (instancetype)init {
  self = [super init];
  _lines = [NSMutableArray array];
  _elements = [NSMutableDictionary dictionary];
  return self;
}
@end

static NSString *RoleOf(id element) {
  static NSDictionary<NSString *, NSString *> *roles;
  if (roles == nil) {
    roles = @{
      (id)kAXButtonRole : @"button",
      (id)kAXMenuButtonRole : @"button",
      (id)kAXDisclosureTriangleRole : @"button",
      @"AXLink" : @"link",
      (id)kAXTextFieldRole : @"textfield",
      (id)kAXTextAreaRole : @"textarea",
      (id)kAXCheckBoxRole : @"checkbox",
      (id)kAXRadioButtonRole : @"radiobutton",
      (id)kAXComboBoxRole : @"combobox",
      (id)kAXPopUpButtonRole : @"combobox",
      (id)kAXMenuItemRole : @"menuitem",
      (id)kAXMenuBarItemRole : @"menuitem",
      (id)kAXSliderRole : @"slider",
      (id)kAXIncrementorRole : @"incrementor",
      (id)kAXRowRole : @"row",
      (id)kAXCellRole : @"cell",
      (id)kAXStaticTextRole : @"statictext",
    };
  }
  NSString *subrole = TextIn(element, kAXSubroleAttribute);
  if ([subrole isEqualToString:@"AXTabButton"]) return @"tab";
  return roles[TextIn(element, kAXRoleAttribute)];
}

static BOOL IsPassword(id element) {
  return [TextIn(element, kAXSubroleAttribute) isEqualToString:(id)kAXSecureTextFieldSubrole];
}

static NSString *NameOf(id element) {
  for (id name in @[ (id)kAXTitleAttribute, (id)kAXDescriptionAttribute, (id)kAXValueAttribute,
                     (id)kAXPlaceholderValueAttribute ]) {
    NSString *text = TextIn(element, (__bridge CFStringRef)name);
    NSArray *lines = [text componentsSeparatedByCharactersInSet:NSCharacterSet.newlineCharacterSet];
    text = [[lines componentsJoinedByString:@" "]
        stringByTrimmingCharactersInSet:NSCharacterSet.whitespaceCharacterSet];
    if (text.length > 0) return text;
  }
  return @"";
}

/** Where a point lies on a side, in thousandths. */
static long Share(double point, double from, double length) {
  return lround(Clamp(round((point - from) / fmax(1, length) * 1000), 0, 1000));
}

static void AddLine(id element, CGRect frame, Walk *walk) {
  NSString *role = RoleOf(element);
  if (role == nil) return;
  NSString *name = NameOf(element);
  if ([role isEqualToString:@"statictext"] && (name.length == 0 || name.length > 140)) return;
  NSString *reference = [NSString stringWithFormat:@"@e%lu", (unsigned long)walk.lines.count + 1];
  walk.elements[reference] = element;
  if (name.length > 100) {
    // Never through the middle of a letter.
    NSRange last = [name rangeOfComposedCharacterSequenceAtIndex:97];
    name = [[name substringToIndex:last.location] stringByAppendingString:@"..."];
  }
  NSString *words = name.length == 0 ? @"" : [NSString stringWithFormat:@" \"%@\"", name];
  CGRect window = walk.window;
  [walk.lines addObject:[NSString stringWithFormat:@"%@ [%@]%@ (%ld,%ld)", reference, role, words,
                                                   Share(CGRectGetMidX(frame), window.origin.x,
                                                         window.size.width),
                                                   Share(CGRectGetMidY(frame), window.origin.y,
                                                         window.size.height)]];
}

static void Visit(id element, int depth, Walk *walk) {
  if (depth > kDeepest || walk.lines.count >= kMostElements || walk.hasPassword) return;
  CGRect frame = FrameOf(element);
  BOOL isSeen = !CGRectIsNull(frame) && CGRectIntersectsRect(frame, walk.window);
  if (IsPassword(element) && (CGRectIsNull(frame) || (isSeen && frame.size.width > 2 && frame.size.height > 2))) {
    walk.hasPassword = YES;
    return;
  }
  if (isSeen && frame.size.width >= 4 && frame.size.height >= 4) AddLine(element, frame, walk);
  id children = Attribute(element, kAXChildrenAttribute);
  if (![children isKindOfClass:NSArray.class]) return;
  for (id child in children) {
    if (walk.lines.count >= kMostElements || walk.hasPassword) return;
    Visit(child, depth + 1, walk);
  }
}

static Walk *WalkThrough(Window *window) {
  // Applications made of pages tell nothing of these until somebody wants to know.
  AXUIElementSetAttributeValue((__bridge AXUIElementRef)ApplicationElement(window.pid),
                               CFSTR("AXManualAccessibility"), kCFBooleanTrue);
  Walk *walk = [Walk new];
  walk.window = LiveBounds(window);
  Visit(window.element, 0, walk);
  return walk;
}

typedef CGImageRef (*PictureOfWindow)(CGRect, CGWindowListOption, CGWindowID, CGWindowImageOption);

/** The window alone, whatever lies above it. */
static CGImageRef CopyPicture(CGWindowID number) {
  if (@available(macOS 14.0, *)) {
    __block CGImageRef picture = NULL;
    dispatch_semaphore_t answered = dispatch_semaphore_create(0);
    [SCShareableContent getShareableContentExcludingDesktopWindows:YES
                                               onScreenWindowsOnly:YES
                                                 completionHandler:^(SCShareableContent *content, NSError *error) {
      SCWindow *found = nil;
      for (SCWindow *window in content.windows) {
        if (window.windowID == number) found = window;
      }
      if (found == nil) {
        dispatch_semaphore_signal(answered);
        return;
      }
      SCContentFilter *filter = [[SCContentFilter alloc] initWithDesktopIndependentWindow:found];
      SCStreamConfiguration *form = [SCStreamConfiguration new];
      form.width = (size_t)found.frame.size.width;
      form.height = (size_t)found.frame.size.height;
      form.showsCursor = NO;
      form.ignoreShadowsSingleWindow = YES;
      [SCScreenshotManager captureImageWithFilter:filter
                                    configuration:form
                                completionHandler:^(CGImageRef image, NSError *problem) {
        if (image != NULL) picture = CGImageRetain(image);
        dispatch_semaphore_signal(answered);
      }];
    }];
    dispatch_time_t limit = dispatch_time(DISPATCH_TIME_NOW, 5 * NSEC_PER_SEC);
    return dispatch_semaphore_wait(answered, limit) == 0 ? picture : NULL;
  }
  // Newer systems know this one no longer, so it is only looked for.
  PictureOfWindow take = (PictureOfWindow)dlsym(RTLD_DEFAULT, "CGWindowListCreateImage");
  if (take == NULL) return NULL;
  return take(CGRectNull, kCGWindowListOptionIncludingWindow, number,
              kCGWindowImageBoundsIgnoreFraming | kCGWindowImageNominalResolution);
}

static void AddPicture(NSMutableDictionary *answer, CGWindowID number) {
  if (!CGPreflightScreenCaptureAccess()) return;
  CGImageRef image = CopyPicture(number);
  if (image == NULL) return;
  NSBitmapImageRep *picture = [[NSBitmapImageRep alloc] initWithCGImage:image];
  CGImageRelease(image);
  NSData *png = [picture representationUsingType:NSBitmapImageFileTypePNG properties:@{}];
  if (png.length == 0) return;
  answer[@"screenshot"] = @{
    @"mimeType" : @"image/png",
    @"data" : [png base64EncodedStringWithOptions:0],
    @"width" : @(picture.pixelsWide),
    @"height" : @(picture.pixelsHigh),
  };
}

static NSString *const kNoLeave = @"macOS does not let Zundra control other applications yet.";

static Record *Snapshot(CGWindowID number, BOOL withPicture) {
  if (!AXIsProcessTrusted()) return @{@"status" : @"permission_denied", @"message" : kNoLeave};
  Window *window = FindWindow(number);
  if (window == nil) {
    return @{@"status" : @"blocked", @"message" : @"Target application window is not open or visible."};
  }
  Walk *walk = WalkThrough(window);
  NSMutableDictionary *answer = [@{
    @"status" : @"ready",
    @"windowId" : @(window.number),
    @"appName" : window.appName,
    @"bundleId" : window.bundleId,
    @"title" : window.title,
  } mutableCopy];
  if (walk.hasPassword) {
    answer[@"status"] = @"handover_required";
    answer[@"reason"] = @"password_field";
    answer[@"message"] = @"Paused because a secure password field is visible in this window.";
    return answer;
  }
  answer[@"bounds"] = Bounds(walk.window);
  answer[@"snapshot"] = [walk.lines componentsJoinedByString:@"\n"];
  if (withPicture) AddPicture(answer, window.number);
  return answer;
}

static Record *ReadIcons(Record *input) {
  NSMutableDictionary<NSString *, NSString *> *icons = [NSMutableDictionary dictionary];
  NSInteger size = (NSInteger)Clamp(Number(input, @"size", 64), 16, 128);
  for (id path in ListIn(input, @"paths")) {
    if (![path isKindOfClass:NSString.class] || icons[path] != nil) continue;
    if (![NSFileManager.defaultManager fileExistsAtPath:path]) continue;
    NSImage *icon = [NSWorkspace.sharedWorkspace iconForFile:path];
    NSBitmapImageRep *square = [[NSBitmapImageRep alloc] initWithBitmapDataPlanes:NULL
                                                                       pixelsWide:size
                                                                       pixelsHigh:size
                                                                    bitsPerSample:8
                                                                  samplesPerPixel:4
                                                                         hasAlpha:YES
                                                                         isPlanar:NO
                                                                   colorSpaceName:NSCalibratedRGBColorSpace
                                                                      bytesPerRow:0
                                                                     bitsPerPixel:0];
    [NSGraphicsContext saveGraphicsState];
    NSGraphicsContext.currentContext = [NSGraphicsContext graphicsContextWithBitmapImageRep:square];
    [icon drawInRect:NSMakeRect(0, 0, size, size)];
    [NSGraphicsContext restoreGraphicsState];
    NSData *png = [square representationUsingType:NSBitmapImageFileTypePNG properties:@{}];
    if (png.length == 0) continue;
    icons[path] = [@"data:image/png;base64," stringByAppendingString:[png base64EncodedStringWithOptions:0]];
  }
  return icons;
}

#pragma mark What is done in a window

/** Why nothing more is done; the user has to act. */
@interface Handover : NSObject
@property(copy) NSString *reason, *message;
@end
@implementation Handover
@end

static Handover *Pass(NSString *reason, NSString *message) {
  Handover *handover = [Handover new];
  handover.reason = reason;
  handover.message = message;
  return handover;
}

/** Where the pointer was after the last action. */
static CGPoint pointer;
/** 1 for the left one, 2 for the right one. */
static volatile sig_atomic_t heldButton = 0;

static CGPoint PointerNow(void) {
  CGEventRef event = CGEventCreate(NULL);
  CGPoint point = CGEventGetLocation(event);
  CFRelease(event);
  return point;
}

static void Post(CGEventRef event) {
  CGEventPost(kCGHIDEventTap, event);
  CFRelease(event);
}

static void PostMouse(CGEventType type, CGPoint point, CGMouseButton button, int clicks) {
  CGEventRef event = CGEventCreateMouseEvent(NULL, type, point, button);
  CGEventSetIntegerValueField(event, kCGMouseEventClickState, clicks);
  Post(event);
}

/** A run that is stopped in the middle of a drag must not leave the button pressed. */
static void LetGo(void) {
  if (heldButton == 1) PostMouse(kCGEventLeftMouseUp, PointerNow(), kCGMouseButtonLeft, 1);
  if (heldButton == 2) PostMouse(kCGEventRightMouseUp, PointerNow(), kCGMouseButtonRight, 1);
  heldButton = 0;
}

static Handover *RequireFront(Window *window) {
  if (IsInFront(window)) return nil;
  return Pass(@"user_takeover",
              [NSString stringWithFormat:@"Paused because %@ is not in front.", window.appName]);
}

static Handover *TakeKeyboard(Window *window, int pause) {
  if (!IsInFront(window)) BringForward(window);
  Pause(pause);
  return RequireFront(window);
}

static Handover *RefusePassword(id element) {
  if (element == nil || !IsPassword(element)) return nil;
  return Pass(@"password_field", @"Refused to type into a password field.");
}

static pid_t PidOf(id element) {
  pid_t pid = 0;
  if (element != nil) AXUIElementGetPid((__bridge AXUIElementRef)element, &pid);
  return pid;
}

/** What lies over the window there belongs to somebody else. A page of the web may have a process of its own. */
static BOOL IsCovered(CGPoint point, Window *window) {
  AXUIElementRef everything = AXUIElementCreateSystemWide();
  AXUIElementRef hit = NULL;
  AXUIElementCopyElementAtPosition(everything, (float)point.x, (float)point.y, &hit);
  CFRelease(everything);
  id element = hit == NULL ? nil : CFBridgingRelease(hit);
  if (element == nil || PidOf(element) == window.pid) return NO;
  return PidOf(Attribute(element, kAXWindowAttribute)) != window.pid;
}

static Handover *RequireUncovered(CGPoint point, Window *window) {
  if (!IsCovered(point, window)) return nil;
  return Pass(@"user_takeover",
              [NSString stringWithFormat:@"Paused because another window covers this place in %@.",
                                         window.appName]);
}

static Handover *MoveTo(CGPoint point, Window *window) {
  Handover *handover = RequireUncovered(point, window);
  if (handover == nil) PostMouse(kCGEventMouseMoved, point, kCGMouseButtonLeft, 0);
  return handover;
}

static Handover *Click(CGPoint point, Window *window, int times, BOOL isRight) {
  Handover *handover = MoveTo(point, window);
  if (handover != nil) return handover;
  CGMouseButton button = isRight ? kCGMouseButtonRight : kCGMouseButtonLeft;
  Pause(12);
  for (int time = 1; time <= times; time++) {
    if (time > 1) Pause(24);
    heldButton = isRight ? 2 : 1;
    PostMouse(isRight ? kCGEventRightMouseDown : kCGEventLeftMouseDown, point, button, time);
    Pause(18);
    PostMouse(isRight ? kCGEventRightMouseUp : kCGEventLeftMouseUp, point, button, time);
    heldButton = 0;
  }
  return nil;
}

static Handover *Drag(CGPoint from, CGPoint to, Window *window) {
  Handover *handover = RequireUncovered(to, window) ?: MoveTo(from, window);
  if (handover != nil) return handover;
  CGPoint middle = CGPointMake((from.x + to.x) / 2, (from.y + to.y) / 2);
  Pause(20);
  heldButton = 1;
  PostMouse(kCGEventLeftMouseDown, from, kCGMouseButtonLeft, 1);
  Pause(30);
  PostMouse(kCGEventLeftMouseDragged, middle, kCGMouseButtonLeft, 1);
  Pause(25);
  PostMouse(kCGEventLeftMouseDragged, to, kCGMouseButtonLeft, 1);
  Pause(30);
  PostMouse(kCGEventLeftMouseUp, to, kCGMouseButtonLeft, 1);
  heldButton = 0;
  return nil;
}

static void PostKey(CGKeyCode key, BOOL isDown, CGEventFlags flags) {
  CGEventRef event = CGEventCreateKeyboardEvent(NULL, key, isDown);
  CGEventSetFlags(event, flags);
  Post(event);
}

static void Tap(CGKeyCode key, CGEventFlags flags) {
  PostKey(key, YES, flags);
  PostKey(key, NO, flags);
}

static const CGKeyCode kNoKey = 0xFFFF;

/** The key that types the letter on the keyboard as it is set now, and whether it takes Shift. */
static CGKeyCode KeyTyping(NSString *letter, CGEventFlags *flags) {
  TISInputSourceRef source = TISCopyCurrentKeyboardLayoutInputSource();
  CFDataRef data = TISGetInputSourceProperty(source, kTISPropertyUnicodeKeyLayoutData);
  CGKeyCode found = kNoKey;
  for (UInt32 shift = 0; data != NULL && shift < 2 && found == kNoKey; shift++) {
    const UCKeyboardLayout *layout = (const UCKeyboardLayout *)CFDataGetBytePtr(data);
    for (UInt16 key = 0; key < 128 && found == kNoKey; key++) {
      UInt32 dead = 0;
      UniChar typed[4];
      UniCharCount length = 0;
      OSStatus status = UCKeyTranslate(layout, key, kUCKeyActionDisplay, shift * 2, LMGetKbdType(),
                                       kUCKeyTranslateNoDeadKeysMask, &dead, 4, &length, typed);
      if (status != noErr || length == 0) continue;
      if (![[NSString stringWithCharacters:typed length:length] isEqualToString:letter]) continue;
      found = key;
      if (shift == 1) *flags |= kCGEventFlagMaskShift;
    }
  }
  CFRelease(source);
  return found;
}

static CGKeyCode KeyNamed(NSString *name, CGEventFlags *flags) {
  static NSDictionary<NSString *, NSNumber *> *keys;
  if (keys == nil) {
    keys = @{
      @"return" : @(kVK_Return), @"enter" : @(kVK_Return), @"tab" : @(kVK_Tab),
      @"space" : @(kVK_Space), @"delete" : @(kVK_Delete), @"backspace" : @(kVK_Delete),
      @"forwarddelete" : @(kVK_ForwardDelete), @"escape" : @(kVK_Escape), @"esc" : @(kVK_Escape),
      @"left" : @(kVK_LeftArrow), @"arrowleft" : @(kVK_LeftArrow),
      @"right" : @(kVK_RightArrow), @"arrowright" : @(kVK_RightArrow),
      @"up" : @(kVK_UpArrow), @"arrowup" : @(kVK_UpArrow),
      @"down" : @(kVK_DownArrow), @"arrowdown" : @(kVK_DownArrow),
      @"home" : @(kVK_Home), @"end" : @(kVK_End),
      @"pageup" : @(kVK_PageUp), @"pagedown" : @(kVK_PageDown),
      @"f1" : @(kVK_F1), @"f2" : @(kVK_F2), @"f3" : @(kVK_F3), @"f4" : @(kVK_F4),
      @"f5" : @(kVK_F5), @"f6" : @(kVK_F6), @"f7" : @(kVK_F7), @"f8" : @(kVK_F8),
      @"f9" : @(kVK_F9), @"f10" : @(kVK_F10), @"f11" : @(kVK_F11), @"f12" : @(kVK_F12),
    };
  }
  NSNumber *key = keys[name];
  if (key != nil) return key.unsignedShortValue;
  return name.length == 1 ? KeyTyping(name, flags) : kNoKey;
}

static Handover *PressKey(Record *action, Window *window) {
  Handover *handover = TakeKeyboard(window, 30);
  if (handover != nil) return handover;
  NSCharacterSet *space = NSCharacterSet.whitespaceAndNewlineCharacterSet;
  NSString *name = [Words(action, @"key") stringByTrimmingCharactersInSet:space].lowercaseString;
  CGEventFlags flags = 0;
  CGKeyCode key = KeyNamed(name, &flags);
  NSArray *modifiers = ListIn(action, @"modifiers");
  if ([modifiers containsObject:@"command"]) flags |= kCGEventFlagMaskCommand;
  if ([modifiers containsObject:@"control"]) flags |= kCGEventFlagMaskControl;
  if ([modifiers containsObject:@"option"]) flags |= kCGEventFlagMaskAlternate;
  if ([modifiers containsObject:@"shift"]) flags |= kCGEventFlagMaskShift;
  if (key != kNoKey) Tap(key, flags);
  Pause(50);
  return nil;
}

static Handover *TypeLetters(NSString *text, Window *window) {
  for (NSUInteger at = 0; at < text.length; at++) {
    Handover *handover = RequireFront(window);
    if (handover != nil) return handover;
    UniChar unit = [text characterAtIndex:at];
    // As a letter many applications would drop it.
    if (unit == '\n') Tap(kVK_Return, 0);
    else if (unit != '\r') {
      for (int isDown = 1; isDown >= 0; isDown--) {
        CGEventRef event = CGEventCreateKeyboardEvent(NULL, 0, isDown == 1);
        CGEventSetFlags(event, 0);
        CGEventKeyboardSetUnicodeString(event, 1, &unit);
        Post(event);
      }
    }
    Pause(4);
  }
  return nil;
}

static CGPoint CentreOf(id element) {
  CGRect frame = FrameOf(element);
  return CGPointMake(CGRectGetMidX(frame), CGRectGetMidY(frame));
}

static Handover *TypeText(Record *action, Window *window, id element) {
  NSString *text = Words(action, @"text");
  BOOL submits = [action[@"submit"] isEqual:@YES];
  Handover *handover = RefusePassword(element);
  if (handover != nil) return handover;
  if (element != nil) {
    AXUIElementRef field = (__bridge AXUIElementRef)element;
    AXUIElementSetAttributeValue(field, kAXFocusedAttribute, kCFBooleanTrue);
    Boolean isSettable = false;
    AXUIElementIsAttributeSettable(field, kAXValueAttribute, &isSettable);
    BOOL isText = [Attribute(element, kAXValueAttribute) isKindOfClass:NSString.class];
    if (isSettable && isText) {
      AXError error = AXUIElementSetAttributeValue(field, kAXValueAttribute, (__bridge CFStringRef)text);
      // Pages of the web may say yes and do nothing.
      if (error == kAXErrorSuccess && [TextIn(element, kAXValueAttribute) isEqualToString:text]) {
        if (submits) {
          handover = TakeKeyboard(window, 25);
          if (handover != nil) return handover;
          Tap(kVK_Return, 0);
        }
        Pause(50);
        return nil;
      }
    }
  }
  handover = TakeKeyboard(window, 40);
  if (handover == nil && element != nil) {
    handover = Click(CentreOf(element), window, 1, NO);
    Pause(25);
  }
  if (handover == nil) {
    handover = RefusePassword(Attribute(ApplicationElement(window.pid), kAXFocusedUIElementAttribute));
  }
  if (handover == nil) handover = TypeLetters(text, window);
  if (handover != nil) return handover;
  if (submits) Tap(kVK_Return, 0);
  Pause(50);
  return nil;
}

static double ScaleSide(double from, double length, double share) {
  double point = round(from + Clamp(share, 0, 1000) / 1000 * length);
  return Clamp(point, from + 1, from + fmax(1, length - 1));
}

/** From thousandths of a window to a point of the screen, never on its edge. */
static CGPoint PointIn(CGRect window, Record *action, NSString *x, NSString *y) {
  return CGPointMake(ScaleSide(window.origin.x, window.size.width, Number(action, x, 500)),
                     ScaleSide(window.origin.y, window.size.height, Number(action, y, 500)));
}

static Handover *UsePointer(NSString *kind, Record *action, Window *window, id element) {
  if (!IsInFront(window)) {
    BringForward(window);
    Pause(45);
  }
  CGRect bounds = LiveBounds(window);
  BOOL hasPoint = action[@"x"] != nil && action[@"y"] != nil;
  CGPoint point = element != nil ? CentreOf(element)
                                 : PointIn(bounds, hasPoint ? action : @{}, @"x", @"y");
  Handover *handover = nil;
  if ([kind isEqualToString:@"click"]) handover = Click(point, window, 1, NO);
  else if ([kind isEqualToString:@"double_click"]) handover = Click(point, window, 2, NO);
  else if ([kind isEqualToString:@"right_click"]) handover = Click(point, window, 1, YES);
  else if ([kind isEqualToString:@"move"]) handover = MoveTo(point, window);
  else if ([kind isEqualToString:@"drag"]) {
    handover = Drag(PointIn(bounds, action, @"fromX", @"fromY"), PointIn(bounds, action, @"toX", @"toY"), window);
  } else if ([kind isEqualToString:@"scroll"]) {
    handover = MoveTo(point, window);
    if (handover == nil) {
      int down = (int)lround(-Number(action, @"deltaY", 0));
      int right = (int)lround(-Number(action, @"deltaX", 0));
      Post(CGEventCreateScrollWheelEvent(NULL, kCGScrollEventUnitPixel, 2, down, right));
    }
  }
  Pause(55);
  return handover;
}

/** An application that opens a menu answers only when that is closed again, so silence counts as done. */
static BOOL Press(id element) {
  if (element == nil) return NO;
  AXError error = AXUIElementPerformAction((__bridge AXUIElementRef)element, kAXPressAction);
  return error == kAXErrorSuccess || error == kAXErrorCannotComplete;
}

static Handover *Do(Record *action, Window *window, Walk *walk) {
  NSString *kind = Words(action, @"action");
  id element = walk.elements[Words(action, @"ref")];
  if ([kind isEqualToString:@"wait"]) {
    Pause((int)Clamp(Number(action, @"milliseconds", 250), 0, 5000));
    return nil;
  }
  Handover *handover = nil;
  if ([kind isEqualToString:@"type"]) handover = TypeText(action, window, element);
  else if ([kind isEqualToString:@"press"]) handover = PressKey(action, window);
  else if ([kind isEqualToString:@"click"] && Press(element)) Pause(60);
  else handover = UsePointer(kind, action, window, element);
  pointer = PointerNow();
  return handover;
}

static Handover *CheckPointer(void) {
  CGPoint now = PointerNow();
  if (fabs(now.x - pointer.x) <= kTakeover && fabs(now.y - pointer.y) <= kTakeover) return nil;
  return Pass(@"user_takeover", @"Paused because you moved the mouse to take control.");
}

static Record *Act(CGWindowID number, Record *input) {
  if (!AXIsProcessTrusted()) return @{@"status" : @"permission_denied", @"message" : kNoLeave};
  Window *window = FindWindow(number);
  if (window == nil) {
    return @{@"status" : @"blocked", @"message" : @"Target application window is no longer visible."};
  }
  int done = 0;
  Walk *walk = WalkThrough(window);
  Handover *handover =
      walk.hasPassword
          ? Pass(@"password_field", @"Paused because a secure password field is active in this window.")
          : nil;
  pointer = PointerNow();
  for (Record *action in handover == nil ? ListIn(input, @"actions") : @[]) {
    if (![action isKindOfClass:NSDictionary.class]) continue;
    handover = done > 0 ? CheckPointer() : nil;
    if (handover == nil) handover = Do(action, window, walk);
    if (handover != nil) break;
    done++;
  }
  if (handover == nil) {
    walk = WalkThrough(window);
    if (walk.hasPassword) {
      handover = Pass(@"password_field", @"A password field appeared; handing control to you.");
    }
  }
  NSMutableDictionary *answer = [@{
    @"status" : handover == nil ? @"ready" : @"handover_required",
    @"windowId" : @(window.number),
    @"appName" : window.appName,
    @"title" : window.title,
    @"completedActions" : @(done),
  } mutableCopy];
  if (handover != nil) {
    answer[@"reason"] = handover.reason;
    answer[@"message"] = handover.message;
    return answer;
  }
  NSString *title = TextIn(window.element, kAXTitleAttribute);
  if (title.length > 0) answer[@"title"] = title;
  answer[@"bounds"] = Bounds(walk.window);
  answer[@"snapshot"] = [walk.lines componentsJoinedByString:@"\n"];
  if ([input[@"includeScreenshot"] isEqual:@YES]) AddPicture(answer, window.number);
  return answer;
}

int main(void) {
  @autoreleasepool {
    // Without it the window server takes no pictures for a program without windows.
    [NSApplication sharedApplication];
    // Told to end, it ends at once, but lets the mouse go first.
    signal(SIGTERM, SIG_IGN);
    dispatch_queue_t aside = dispatch_get_global_queue(QOS_CLASS_USER_INTERACTIVE, 0);
    dispatch_source_t ending = dispatch_source_create(DISPATCH_SOURCE_TYPE_SIGNAL, SIGTERM, 0, aside);
    dispatch_source_set_event_handler(ending, ^{
      LetGo();
      _exit(143);
    });
    dispatch_resume(ending);
    // An application that hangs must not hold up all others.
    AXUIElementRef everything = AXUIElementCreateSystemWide();
    AXUIElementSetMessagingTimeout(everything, 1.5);
    CFRelease(everything);

    NSArray<NSString *> *words = NSProcessInfo.processInfo.arguments;
    if (words.count < 2) return Answer(@{@"error" : @"missing_command"}, 1);
    NSString *command = words[1];
    NSString *second = words.count > 2 ? words[2] : @"";
    CGWindowID number = (CGWindowID)MAX(0, second.longLongValue);

    if ([command isEqualToString:@"status"]) {
      return Answer(@{
        @"accessibility" : Truth(AXIsProcessTrusted()),
        @"screenRecording" : Truth(CGPreflightScreenCaptureAccess()),
      }, 0);
    }
    if ([command isEqualToString:@"prompt-accessibility"]) {
      Record *options = @{(__bridge id)kAXTrustedCheckOptionPrompt : @YES};
      BOOL isTrusted = AXIsProcessTrustedWithOptions((__bridge CFDictionaryRef)options);
      return Answer(@{@"accessibility" : Truth(isTrusted)}, 0);
    }
    if ([command isEqualToString:@"prompt-screen"]) {
      return Answer(@{@"screenRecording" : Truth(CGRequestScreenCaptureAccess())}, 0);
    }
    if ([command isEqualToString:@"windows"]) {
      NSMutableArray<Record *> *windows = [NSMutableArray array];
      for (Window *window in ListWindows([second isEqualToString:@"--include-minimized"])) {
        [windows addObject:Describe(window)];
      }
      return Answer(@{@"windows" : windows}, 0);
    }
    if ([command isEqualToString:@"icons"]) return Answer(@{@"icons" : ReadIcons(ReadInput())}, 0);
    if ([command isEqualToString:@"focus"]) {
      Window *window = nil;
      for (Window *open in ListWindows(YES)) {
        if (open.number == number) window = open;
      }
      return Answer(@{@"focused" : Truth(window != nil && BringForward(window))}, 0);
    }
    if ([command isEqualToString:@"snapshot"]) {
      BOOL withPicture = words.count > 3 && [words[3] isEqualToString:@"--screenshot"];
      return Answer(Snapshot(number, withPicture), 0);
    }
    if ([command isEqualToString:@"act"]) return Answer(Act(number, ReadInput()), 0);
    return Answer(@{@"error" : @"unknown_command"}, 1);
  }
}
