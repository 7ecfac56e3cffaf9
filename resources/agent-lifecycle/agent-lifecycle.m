// Looks at the agents' desktop apps, asks one to quit as its own menu would, waits for that, and opens it
// again. It never ends an app by force. Each run obeys one command and answers with one JSON object:
//
//   agent-lifecycle inspect TARGET
//   agent-lifecycle quit|wait|open TARGET WHAT-INSPECT-TOLD

#import <AppKit/AppKit.h>
#import <errno.h>
#import <signal.h>
#import <sys/stat.h>

/** Below an Applications folder, the first that is there. Nothing for a target that nobody knows. */
static NSArray<NSString *> *NamesOf(NSString *target) {
  NSDictionary<NSString *, NSArray<NSString *> *> *names = @{
    @"codex-app" : @[ @"Codex.app", @"ChatGPT.app" ],
    @"chatgpt-app" : @[ @"ChatGPT.app" ],
    @"claude-app" : @[ @"Claude.app" ],
    @"antigravity-app" : @[ @"Antigravity.app" ],
    @"antigravity-ide" : @[ @"Antigravity IDE.app" ],
  };
  return names[target];
}

static NSBundle *FindApp(NSString *target) {
  NSString *own = [NSHomeDirectory() stringByAppendingPathComponent:@"Applications"];
  for (NSString *name in NamesOf(target)) {
    for (NSString *folder in @[ @"/Applications", own ]) {
      NSString *path = [folder stringByAppendingPathComponent:name];
      NSBundle *app = [NSBundle bundleWithPath:path];
      if (app.bundleIdentifier != nil) return app;
    }
  }
  return nil;
}

/** Another text for another version, or another copy. */
static NSString *IdentityOf(NSBundle *app) {
  NSString *file = [app.bundlePath stringByAppendingPathComponent:@"Contents/Info.plist"];
  struct stat status;
  if (stat(file.fileSystemRepresentation, &status) != 0) return @"";
  return [NSString stringWithFormat:@"%lld:%lld:%lld:%lld.%09ld", (long long)status.st_dev,
                                    (long long)status.st_ino, (long long)status.st_size,
                                    (long long)status.st_mtimespec.tv_sec,
                                    (long)status.st_mtimespec.tv_nsec];
}

static NSDictionary *Describe(NSRunningApplication *process) {
  return @{
    @"pid" : @(process.processIdentifier),
    @"launchedAt" : @(llround(process.launchDate.timeIntervalSince1970 * 1000)),
    @"bundlePath" : process.bundleURL.path ?: @"",
    @"bundleIdentifier" : process.bundleIdentifier ?: @"",
  };
}

/** Boxed as they are, some compilers would make numbers of them. */
static NSNumber *Truth(BOOL value) { return value ? @YES : @NO; }

static NSDictionary *Inspect(NSString *target) {
  NSBundle *app = FindApp(target);
  if (app == nil) return @{@"target" : target, @"installed" : @NO, @"processes" : @[]};
  NSMutableArray<NSDictionary *> *processes = [NSMutableArray array];
  for (NSRunningApplication *process in
       [NSRunningApplication runningApplicationsWithBundleIdentifier:app.bundleIdentifier]) {
    if (!process.terminated) [processes addObject:Describe(process)];
  }
  return @{
    @"target" : target,
    @"installed" : @YES,
    @"bundlePath" : app.bundlePath,
    @"bundleIdentifier" : app.bundleIdentifier,
    @"identity" : IdentityOf(app),
    @"version" : app.infoDictionary[@"CFBundleShortVersionString"] ?: NSNull.null,
    @"build" : app.infoDictionary[@"CFBundleVersion"] ?: NSNull.null,
    @"processes" : processes,
    @"otherRunningCopies" : Truth(processes.count > 1),
  };
}

/** Of the processes that were seen, those that still run. Their numbers may have gone to others since. */
static NSArray<NSRunningApplication *> *StillRunning(NSDictionary *seen) {
  NSMutableArray<NSRunningApplication *> *running = [NSMutableArray array];
  for (NSDictionary *known in seen[@"processes"]) {
    pid_t pid = [known[@"pid"] intValue];
    if (pid <= 0 || (kill(pid, 0) != 0 && errno == ESRCH)) continue;
    NSRunningApplication *process =
        [NSRunningApplication runningApplicationWithProcessIdentifier:pid];
    if (process == nil || process.terminated) continue;
    if ([Describe(process)[@"launchedAt"] isEqual:known[@"launchedAt"]]) [running addObject:process];
  }
  return running;
}

static BOOL RequestQuit(NSDictionary *seen) {
  NSArray<NSRunningApplication *> *processes = StillRunning(seen);
  for (NSRunningApplication *process in processes) {
    if (![process terminate]) return NO;
  }
  return processes.count > 0;
}

static BOOL WaitForExit(NSDictionary *seen) {
  NSTimeInterval seconds = [seen[@"timeoutMs"] doubleValue] / 1000;
  NSDate *limit = [NSDate dateWithTimeIntervalSinceNow:seconds];
  while (StillRunning(seen).count > 0) {
    if (limit.timeIntervalSinceNow <= 0) return NO;
    [NSThread sleepForTimeInterval:0.1];
    // What is known of other apps changes only while the run loop turns.
    [NSRunLoop.currentRunLoop runMode:NSDefaultRunLoopMode beforeDate:NSDate.date];
  }
  return YES;
}

/** Opens nothing but the app that was seen. */
static BOOL Open(NSDictionary *seen, NSString *target) {
  NSBundle *app = FindApp(target);
  if (app == nil || ![IdentityOf(app) isEqual:seen[@"identity"]]) return NO;
  __block BOOL isOpen = NO;
  dispatch_semaphore_t answered = dispatch_semaphore_create(0);
  [NSWorkspace.sharedWorkspace
      openApplicationAtURL:app.bundleURL
             configuration:[NSWorkspaceOpenConfiguration configuration]
         completionHandler:^(NSRunningApplication *process, NSError *error) {
           isOpen = process != nil && error == nil;
           dispatch_semaphore_signal(answered);
         }];
  dispatch_time_t limit = dispatch_time(DISPATCH_TIME_NOW, 25 * NSEC_PER_SEC);
  return dispatch_semaphore_wait(answered, limit) == 0 && isOpen;
}

static int Answer(NSString *name, id value) {
  NSDictionary *answer = @{@"format" : @1, @"ok" : @YES, name : value};
  NSData *text = [NSJSONSerialization dataWithJSONObject:answer options:0 error:nil];
  if (text == nil) return 1;
  [NSFileHandle.fileHandleWithStandardOutput writeData:text];
  return 0;
}

int main(void) {
  @autoreleasepool {
    NSArray<NSString *> *words = NSProcessInfo.processInfo.arguments;
    if (words.count < 3 || NamesOf(words[2]) == nil) return 2;
    NSString *command = words[1];
    NSString *target = words[2];
    if ([command isEqual:@"inspect"]) return Answer(@"application", Inspect(target));

    NSData *text = words.count > 3 ? [words[3] dataUsingEncoding:NSUTF8StringEncoding] : nil;
    NSDictionary *seen =
        text == nil ? nil : [NSJSONSerialization JSONObjectWithData:text options:0 error:nil];
    if (![seen isKindOfClass:NSDictionary.class]) return 2;
    if ([command isEqual:@"quit"]) return Answer(@"requested", Truth(RequestQuit(seen)));
    if ([command isEqual:@"wait"]) return Answer(@"closed", Truth(WaitForExit(seen)));
    if ([command isEqual:@"open"]) return Answer(@"opened", Truth(Open(seen, target)));
    return 2;
  }
}
